/*
 * Builds series with their seasons and episodes, either from the rows of a table or made up around
 * borrowed titles. Both ways end in one builder, which creates the series first and then copies
 * its fields into each season and episode, overriding what differs. Random values come from
 * generators named after ids, so the order of draws within one builder matters. Details for a
 * series page are worked out only when asked for.
 */
import type { LibraryItem } from '#library/records.ts'
import type { Scene } from '../artwork/scenes.ts'
import { type Random, randomOf } from '../random.ts'
import { DAY, type DetailExtra, type Entry, picture } from './entries.ts'
import { ageLabel, fileFor, isRussian, madeUpTitles } from './films.ts'
import { castFor, face, studioFor } from './people.ts'
import { table, words } from './tables.ts'

interface SeriesFacts {
  id: string
  name: string
  year: number
  end: number | undefined
  genres: string[]
  age: number
  scene: Scene
  /**
   * Whose drawings the backdrop uses; the series' own id when left out.
   */
  art?: string
  /** Episodes per season: `8,8`; `sp3` are specials, `0` is an empty season, `-` one that the library lacks. */
  seasons: string
  people: string[]
  overview: string
}

function episodeEntry(
  series: Entry,
  season: Entry,
  number: number,
  name: string,
  story: string,
  random: Random,
): Entry {
  const { id: series_id, name: series_name, year = 2000 } = series.item
  const { season_number = 0 } = season.item
  // Season `greyfriars-lane-s1` and number 3 give `greyfriars-lane-s1e03`; the viewers refer to
  // episodes by such ids.
  const id = `${season.item.id}e${String(number).padStart(2, '0')}`
  const drawn = series.genres.includes('Animation')
  const seconds =
    60 * (drawn ? random.whole(9, 13) : series.genres.includes('Comedy') ? random.whole(22, 31) : random.whole(41, 59))
  const item: LibraryItem = {
    id,
    kind: 'episode',
    name,
    overview: story,
    runtime_s: seconds,
    series_id,
    series_name,
    season_id: season.item.id,
    season_number,
    episode_number: number,
    // Ten stills are enough for no two neighbours to look the same.
    image: picture(`${series_id}.still${(season_number * 3 + number) % 10}`),
    ...(series.item.backdrop && { backdrop: series.item.backdrop }),
  }
  // Age, genres, language and the rest come from the series; children must be replaced, or the
  // episode would share the series' own list of seasons.
  return {
    ...series,
    item,
    children: [],
    // A generator of its own, named after the episode, keeps the file independent of which pages
    // were opened before.
    extra: () => ({
      age_rating: series.age,
      ...fileFor(randomOf(id), {
        uhd: series.item.uhd === true,
        hdr: false,
        year,
        seconds,
        ru: series.language === 'ru',
      }),
    }),
  }
}

function seriesEntry(facts: SeriesFacts, now: number): Entry {
  const { id, name, year, genres, age, people, art = id } = facts
  const random = randomOf(`series ${id}`)
  const language = isRussian(name) ? 'ru' : 'en'
  const airing = facts.end === undefined
  // A series without an end was last updated at most 50 days ago, an ended one at least 200; under
  // 14 days it also counts as having something new.
  const latest = now - (airing ? random.between(0.2, 50) : random.between(200, 1200)) * DAY
  const score = Math.round(random.between(6.1, 9.1) * 10) / 10
  // The year is tested first, so a series from 2016 or earlier makes no draw here, and its later
  // draws move up by one.
  const uhd = year > 2016 && random.chance(0.5)
  const item: LibraryItem = {
    id,
    kind: 'series',
    name,
    year,
    ...(facts.end && { end_year: facts.end }),
    overview: facts.overview,
    image: picture(`${id}.poster`, `${art}.poster`),
    backdrop: picture(`${art}.backdrop`),
    ...(airing && now - latest < 14 * DAY && { has_new: true }),
    ...(uhd && { uhd }),
  }
  let extra: DetailExtra | undefined
  const series: Entry = {
    item,
    library: 'series',
    age,
    added_at: latest - random.between(0, 400) * DAY,
    updated_at: latest,
    language,
    genres,
    score,
    scene: facts.scene,
    art,
    airing,
    children: [],
    extra() {
      const more = randomOf(`page ${id}`)
      // Built on the first call and kept. Known people replace the drawn roles by position: with
      // two people and five actors, the last three keep the parts they drew. In a documentary the
      // people appear as themselves, without roles.
      extra ??= {
        genres,
        score,
        age_rating: ageLabel(more, age),
        ...(more.chance(0.4) && { logo: { ref: `${id}.logo` } }),
        cast: genres.includes('Documentary')
          ? people.map((name) => ({ name, photo: face(name) }))
          : castFor(more, language, more.whole(4, 9)).map((member, i) => ({
              ...member,
              role: people[i] ?? member.role ?? '',
            })),
        directors: [],
        studios: [studioFor(more, language)],
      }
      return extra
    },
  }

  // Shared by all seasons and used up from the end, so a name taken by one episode is gone for the
  // next; once none are left, an episode is called `Season 1, 3`.
  const names = random.some(words(language === 'ru' ? 'серии' : 'episode names'), 200)
  const stories = words(language === 'ru' ? 'истории серий' : 'episode stories')
  const [a = '', b = ''] = people
  let told = random.whole(0, stories.length - 1)
  const titleOf = (n: number) =>
    language === 'ru' ? (n ? `Сезон ${n}` : 'Спецвыпуски') : n ? `Season ${n}` : 'Specials'
  const seasonOf = (season_number: number, episodes: number): Entry => {
    const season: Entry = {
      ...series,
      item: {
        id: `${id}-s${season_number}`,
        kind: 'season',
        name: titleOf(season_number),
        season_number,
        series_id: id,
        episode_count: episodes,
        ...(item.image && { image: item.image }),
      },
      children: [],
      extra: () => ({}),
    }
    for (let i = 1; i <= episodes; i++) {
      // Steps through the stories by seven and carries on across seasons: with 20 stories and a
      // start at 5 come 12, 19, 6. No story repeats before all were told, unless their number is a
      // multiple of seven.
      told = (told + 7) % stories.length
      const story = (stories[told] as string).replaceAll('{a}', a).replaceAll('{b}', b)
      season.children.push(episodeEntry(series, season, i, names.pop() ?? `${season.item.name}, ${i}`, story, random))
    }
    return season
  }

  let number = 0
  for (const part of facts.seasons.split(',')) {
    // Specials are season 0 and do not advance the count, so the regular seasons keep their
    // numbers wherever `sp` stands.
    const season_number = part.startsWith('sp') ? 0 : ++number
    const episodes = Number(part.replace('sp', '')) || 0
    if (part !== '-') series.children.push(seasonOf(season_number, episodes))
    // For `8,-,0`, season 1 gets eight episodes, season 2 is only listed as missing, and season 3
    // is both an empty child and missing. `-` is not a number and so falls to 0 above; a missing
    // season is given six episodes.
    if (episodes === 0) series.missing = [...(series.missing ?? []), seasonOf(season_number, 6)]
  }
  // Only possible once the seasons are filled; missing ones do not count, specials do.
  item.episode_count = series.children.reduce((sum, season) => sum + season.children.length, 0)
  return series
}

export const series = (newId: (name: string) => string, now: number): Entry[] =>
  table<'name' | 'year' | 'end' | 'genres' | 'age' | 'scene' | 'seasons' | 'people' | 'overview'>('series').map((row) =>
    seriesEntry(
      {
        ...row,
        id: newId(row.name),
        year: Number(row.year),
        end: row.end ? Number(row.end) : undefined,
        genres: row.genres.split('; '),
        age: Number(row.age),
        scene: row.scene as Scene,
        people: row.people.split(', '),
      },
      now,
    ),
  )

export function madeUpSeries(count: number, newId: (name: string) => string, models: Entry[], now: number): Entry[] {
  const random = randomOf('series elsewhere')
  const made: Entry[] = []
  for (const title of madeUpTitles(random, models)) {
    if (made.length === count) break
    const year = random.whole(2001, 2026)
    // Half stay without an end and so count as airing; 2025 plus four years is cut to 2026.
    const end = random.chance(0.5) ? Math.min(2026, year + random.whole(1, 5)) : undefined
    // Only the parts are used, not the actors: they become the characters that the episode stories
    // name.
    const people = castFor(random, 'en', 2).map(({ role = '' }) => role)
    // Joined with commas, such as `8,6,10`, the form in which the builder reads seasons.
    const seasons = Array.from({ length: random.whole(1, 4) }, () => random.whole(6, 10)).join()
    made.push(
      seriesEntry({ ...title, id: newId(title.name), year, end, age: random.pick([6, 12, 16]), seasons, people }, now),
    )
  }
  return made
}
