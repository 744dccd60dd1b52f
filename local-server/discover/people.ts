/*
 * Works out which roles a name has in a title, and makes up a life for a person or a story for a
 * studio. Details are invented just for names found in the word lists gathered here; other names
 * get back no more than they came with. The details are drawn from a random source made from the
 * name, one after another, so adding or moving a draw shifts the ones after it.
 */
import type { CataloguePerson, CatalogueStudio } from '#discover/records.ts'
import { randomOf } from '../library/random.ts'
import { type Entry, picture } from '../library/titles/entries.ts'
import { isWoman } from '../library/titles/people.ts'
import { words } from '../library/titles/tables.ts'

/** Who makes the titles: people and studios. Stories are made up only for those who are. */

const invented = new Set(['women', 'men', 'женщины', 'мужчины', 'studios', 'студии'].flatMap((list) => words(list)))

export function rolesOf(name: string, entry: Entry): (string | undefined)[] {
  // Directing comes before acting, and someone who does both gets two roles, such as "Director"
  // and the part played. No credit gives an empty list.
  const { cast = [], directors = [] } = entry.extra()
  return [
    ...directors.filter((each) => each.name === name).map(() => 'Director'),
    ...cast.filter((each) => each.name === name).map(({ role }) => role),
  ]
}

export function lifeOf(name: string, titles: Entry[]): Partial<CataloguePerson> {
  if (!invented.has(name)) return {}
  const random = randomOf(`life of ${name}`)
  // Day numbers past January roll over into later months: day 60 of 1950 becomes 1 March.
  const day = (year: number) => new Date(Date.UTC(year, 0, random.whole(1, 365))).toISOString().slice(0, 10)
  const born = random.whole(1948, 1994)
  const [place, first] = [random.pick(words('places')), name.split(' ')[0]]
  const [they, their] = isWoman(name) ? ['she', 'her'] : ['he', 'his']
  const start = random.pick(['a school play', 'a summer job at a cinema', 'radio', 'the circus', 'a wrong door'])
  // Expects the titles newest first, as the first is called the latest and the last the earliest.
  const [latest, earliest] = [titles[0]?.item.name, titles.at(-1)?.item.name]
  const sentences = [
    `${name} grew up in ${place} and came to film by way of ${start}.`,
    `${first} has ${titles.length} titles in this catalogue and said that ${their} favourite is always the next one.`,
    `Few noticed ${their} work on “${earliest}”, which ${they} later called the best school there could have been.`,
    `By the time of “${latest}”, colleagues knew to expect someone who came early, stayed late and knew every name on the set.`,
  ]
  // Someone born in 1950 also gets a day of death in 2025, someone born in 1954 does not. The
  // short biography stops after two sentences, before the ones that name titles.
  return {
    birthday: day(born),
    ...(born < 1954 && { deathday: day(2025) }),
    place,
    biography: sentences.slice(0, random.chance(0.6) ? 4 : 2).join(' '),
  }
}

export function studioOf(name: string): CatalogueStudio {
  if (!invented.has(name)) return { name }
  const random = randomOf(`story of ${name}`)
  const home = random.pick(['a disused tram depot', 'two rooms above a bakery', 'a boathouse', 'a former school'])
  return {
    name,
    logo: picture(`studio:${name}.logo`),
    description: `Founded in ${random.whole(1946, 1999)} in ${home} in ${random.pick(words('places'))}, where it still works.`,
  }
}
