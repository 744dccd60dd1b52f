import { translate } from '#core/i18n/i18n.svelte.ts'
import { factsLine } from '#core/plain/facts-line.ts'
import { formatters } from '#core/ui/formatters.ts'
import type { CataloguePerson } from '../records.ts'

/** At noon, local time: a bare date is read as UTC, which is still the day before in America. */
const dayText = (day: string) => formatters().date(new Date(`${day}T12:00`).getTime(), 'long')

function lifeDates({ birthday, deathday }: CataloguePerson): string | undefined {
  if (!birthday) return
  const date = dayText(birthday)
  return deathday
    ? translate('discover.person.lived', { date, died: dayText(deathday) })
    : translate('discover.person.born', { date })
}

export const personFacts = (person: CataloguePerson): string =>
  factsLine(person.department, lifeDates(person), person.place)
