/*
 * Builds the line of facts about a person from department, dates of life and place, each of which
 * may be missing.
 */
import { translate } from '#core/i18n/i18n.svelte.ts'
import { factsLine } from '#core/plain/facts-line.ts'
import { readDay } from '#core/plain/read-time.ts'
import { formatters } from '#core/ui/formatters.ts'
import type { CataloguePerson } from '../records.ts'

function dayText(day: string | undefined): string | undefined {
  const time = readDay(day)
  return time === undefined ? undefined : formatters().date(time, 'long')
}

/**
 * Without a readable birthday there is no text, even if the day of death is known; with only a
 * birthday the wording is that for a birth.
 */
function lifeDates({ birthday, deathday }: CataloguePerson): string | undefined {
  const [date, died] = [dayText(birthday), dayText(deathday)]
  if (!date) return
  return died ? translate('discover.person.lived', { date, died }) : translate('discover.person.born', { date })
}

export const personFacts = (person: CataloguePerson): string =>
  factsLine(person.department, lifeDates(person), person.place)
