/*
 * Builds film entries from two tables, and any number of made-up ones from lists of words. Every
 * path ends in `filmEntry`, which settles what lists show at once and leaves cast, file and tracks
 * to `extra()`. Whatever the facts leave open is drawn from generators seeded with the film's id,
 * so the same id and facts give the same film again, while its date of arrival moves with `now`.
 */
import type { AudioTrack, LibraryItem, MediaFile } from '#library/records.ts'
import type { Scene } from '../artwork/scenes.ts'
import { type Random, randomOf } from '../random.ts'
import { DAY, type DetailExtra, type Entry, type FileSubtitle, picture } from './entries.ts'
import { castFor, directorFor, face, studioFor } from './people.ts'
import { table, words } from './tables.ts'

const labels: Record<number, string> = { 0: 'G', 6: 'PG', 12: 'PG-13', 16: 'R', 18: 'NC-17' }

/**
 * About one title in ten carries a letter label, such as PG-13 for 12; an age without a label
 * stays a number.
 */
export const ageLabel = (random: Random, age: number): number | string =>
  random.chance(0.1) ? (labels[age] ?? age) : age

/**
 * The first genre that matches decides, so the order of the tests matters: a Family film that is
 * also Crime gets 0 or 6, never 16. Repeated values weigh the draw, as in the last line, where 12
 * comes up three times in five.
 */
function ageFor(random: Random, genres: string[]): number {
  if (genres.includes('Family')) return random.pick([0, 0, 6])
  if (genres.includes('Documentary')) return random.pick([0, 6, 12])
  if (genres.includes('Horror')) return random.pick([16, 16, 18])
  if (genres.includes('Crime') || genres.includes('Thriller') || genres.includes('War'))
    return random.pick([12, 16, 16])
  return random.pick([6, 12, 12, 12, 16])
}

export const isRussian = (text: string): boolean => /[а-яё]/i.test(text)

/** The facts of a file, its sound and its subtitles. */
export function fileFor(
  random: Random,
  it: { uhd: boolean; hdr: boolean; year: number; seconds: number; ru: boolean },
) {
  // The chance is drawn only when `uhd` and the year leave the size open, so a change to either
  // shifts the draws that follow for this file.
  const [width, height] = it.uhd ? [3840, 2160] : it.year < 1960 || random.chance(0.7) ? [1920, 1080] : [1280, 720]
  // Bits per second: 1080 lines give 5.6 to 9.6 million. The size below divides by 8 for bytes, so
  // 6000 seconds at 8 million come to 6 billion bytes.
  const rate = (it.uhd ? 24 : height === 1080 ? 8 : 4) * 1e6 * random.between(0.7, 1.2)
  const file: MediaFile = {
    container: random.pick(['mkv', 'mkv', 'mp4']),
    video_codec: it.uhd ? 'hevc' : random.pick(['h264', 'h264', 'h264', 'hevc', 'av1']),
    video_range: it.hdr ? random.pick(['hdr10', 'hdr10', 'dolby_vision', 'hdr10_plus'] as const) : 'sdr',
    width,
    height,
    frame_rate: random.pick([24, 23.976, 25]),
    bit_depth: it.hdr ? 10 : 8,
    bitrate_per_s: Math.round(rate),
    size_bytes: Math.round((rate * it.seconds) / 8),
    versions: it.hdr ? 3 : it.uhd ? 2 : 1,
  }
  const surround = it.year > 1980
  const own = it.ru ? 'ru' : 'en'
  const other = it.ru ? 'en' : 'ru'
  // The track in the film's own language comes first and is always there; it has six channels from
  // 1981 on and two before.
  const audio_tracks: AudioTrack[] = [
    { language: own, codec: surround ? random.pick(['eac3', 'ac3', 'dts']) : 'aac', channels: surround ? 6 : 2 },
  ]
  if (random.chance(0.7)) audio_tracks.push({ language: other, codec: 'aac', channels: 2 })
  if (random.chance(0.12)) audio_tracks.push({ language: own, title: 'Commentary', codec: 'aac', channels: 2 })
  // There is always one plain track in the other language; the rest are drawn independently, so a
  // file has one to five.
  const subtitle_tracks: FileSubtitle[] = [{ language: other, codec: 'subrip' }]
  if (random.chance(0.6)) subtitle_tracks.push({ language: own, hearing_impaired: true, codec: 'webvtt' })
  if (random.chance(0.2)) subtitle_tracks.push({ language: other, forced: true, codec: 'subrip' })
  if (random.chance(0.4)) subtitle_tracks.push({ language: 'pt-BR', codec: 'ass' })
  if (random.chance(0.3)) subtitle_tracks.push({ language: own, codec: 'hdmv_pgs_subtitle' })
  return { file, audio_tracks, subtitle_tracks }
}

/** When a title came into the library: what is new in the cinema is new here too. */
export const addedAt = (random: Random, now: number, year: number): number => {
  const thisYear = new Date(now).getUTCFullYear()
  // Films of this year, last year or a later one arrived within 60 days. Both ranges start above
  // zero, so no title is dated after `now`.
  const days = year >= thisYear - 1 ? random.between(0.1, 60) : random.between(45, 1400)
  return now - days * DAY
}

/**
 * What a source knows of a film; `filmEntry` draws most of what is left out. Giving `cast` also
 * lifts the range of the score and drops tagline and studios, and an empty list counts as given.
 */
export interface FilmFacts {
  id: string
  library: string
  name: string
  original?: string
  year: number
  minutes?: number
  genres: string[]
  age?: number
  scene: Scene
  art?: string
  directors?: string[]
  cast?: { name: string; role: string }[]
  overview: string
}

export function filmEntry(facts: FilmFacts, now: number): Entry {
  const { id, name, year, genres, art = id } = facts
  // The draws below depend on their order, so a new one put between them would change the later
  // facts of existing films.
  const random = randomOf(`film ${id}`)
  const language = isRussian(name) ? 'ru' : 'en'
  const short = genres.includes('Documentary') || genres.includes('Animation')
  // Given minutes skip both draws. Otherwise a documentary or animation runs 62 to 96 minutes and
  // another film 84 to 132, except that about one in eight may reach 172.
  const seconds = 60 * (facts.minutes ?? random.whole(short ? 62 : 84, random.chance(0.12) ? 172 : short ? 96 : 132))
  const age = facts.age ?? ageFor(random, genres)
  const uhd = (year > 2012 || year < 1930) && random.chance(0.45)
  // Only a film in UHD can have HDR, so of the years that qualify about 27 in 100 get both (0.45 ×
  // 0.6).
  const hdr = uhd && random.chance(0.6)
  // About one film in eighty has neither poster nor backdrop, and `extra()` then leaves out the
  // logo as well.
  const bare = random.chance(0.012)
  const score = Math.round((facts.cast ? random.between(7.1, 8.7) : 4.4 + 4.4 * random()) * 10) / 10
  // The poster has a reference of its own, as it is drawn with this film's name, and takes only
  // the placeholder from `art`; the backdrop is the very picture of `art`.
  const item: LibraryItem = {
    id,
    kind: 'film',
    name,
    year,
    overview: facts.overview,
    runtime_s: seconds + random.whole(0, 59),
    ...(!bare && {
      image: picture(`${id}.poster`, `${art}.poster`),
      backdrop: picture(`${art}.backdrop`),
    }),
    ...(uhd && { uhd }),
  }
  let extra: DetailExtra | undefined
  return {
    item,
    library: facts.library,
    age,
    added_at: addedAt(random, now, year),
    updated_at: 0,
    language,
    genres,
    score,
    scene: facts.scene,
    art,
    hdr,
    children: [],
    // The first call builds the details and later calls return the same object, so a change made
    // to it lasts.
    extra() {
      if (extra) return extra
      // A seed of its own keeps the details independent of the draws above.
      const more = randomOf(`page ${id}`)
      // The tagline is drawn even for films with a given cast, which drop it below; skipping the
      // draw there would shift everything after it.
      const tagline = more.chance(0.45) && more.pick(words(language === 'ru' ? 'слоганы' : 'taglines'))
      const directors = facts.directors ?? [directorFor(more, language)]
      extra = {
        genres,
        score,
        age_rating: ageLabel(more, age),
        ...(facts.original && { original_title: facts.original }),
        ...(tagline && !facts.cast && { tagline }),
        ...(!bare && more.chance(0.35) && { logo: { ref: `${id}.logo` } }),
        cast:
          facts.cast?.map(({ name, role }) => ({ name, role, photo: face(name) })) ??
          (genres.includes('Documentary') ? [] : castFor(more, language, more.whole(4, 11))),
        directors: directors.map((name) => ({ name })),
        studios: facts.cast ? [] : [studioFor(more, language)],
        ...fileFor(more, { uhd, hdr, year, seconds, ru: language === 'ru' }),
      }
      return extra
    },
  }
}

export function films(newId: (name: string) => string, now: number): Entry[] {
  // An empty cast cell gives an empty list, not a missing one, so `filmEntry` invents no actors
  // for it.
  const classics = table<
    'name' | 'original' | 'year' | 'minutes' | 'genres' | 'age' | 'scene' | 'director' | 'cast' | 'overview'
  >('classics').map((row) =>
    filmEntry(
      {
        id: newId(row.name),
        library: 'classics',
        name: row.name,
        ...(row.original && { original: row.original }),
        year: Number(row.year),
        minutes: Number(row.minutes),
        genres: row.genres.split('; '),
        age: Number(row.age),
        scene: row.scene as Scene,
        directors: row.director.split(', '),
        cast: row.cast
          .split('; ')
          .filter(Boolean)
          .map((part) => part.split(':') as [string, string])
          .map(([name, role]) => ({ name, role })),
        overview: row.overview,
      },
      now,
    ),
  )
  // These rows have no minutes, age, director or cast, so all of that is drawn.
  const others = table<'name' | 'year' | 'genres' | 'scene' | 'overview'>('films').map(
    ({ name, year, genres, ...row }) =>
      filmEntry(
        {
          id: newId(name),
          library: 'films',
          name,
          year: Number(year),
          genres: genres.split('; '),
          scene: row.scene as Scene,
          overview: row.overview,
        },
        now,
      ),
  )
  // Classics come last in the list but were built first. With ids from `createIds`, a film that
  // shares a classic's name is therefore the one to get `-2`.
  return [...others, ...classics]
}

/** Titles nobody has heard of, from words that go together; `models` lend them their pictures. */
export function* madeUpTitles(random: Random, models: Entry[]) {
  const [adjectives, things, professions, places, plots] = (
    ['adjectives', 'things', 'professions', 'places', 'plots'] as const
  ).map((section) => words(section)) as [string[], string[], string[], string[], string[]]
  const genres = [
    'Drama',
    'Comedy',
    'Thriller',
    'Mystery',
    'Romance',
    'Adventure',
    'Crime',
    'Science fiction',
    'Family',
  ]
  // Models by scene, so that a made-up title can borrow pictures that suit its words.
  const byScene = new Map<Scene, Entry[]>()
  for (const model of models) byScene.set(model.scene, [...(byScene.get(model.scene) ?? []), model])
  const names = new Set<string>()
  while (true) {
    // Each thing is written as a word and a scene joined by a colon.
    const [thing = '', scene] = random.pick(things).split(':') as [string, Scene]
    const [who, where] = [random.pick(professions), random.pick(places)]
    // All five names are composed before one is picked, so the adjectives are drawn whichever
    // pattern wins.
    const name = random.pick([
      `${random.pick(adjectives)} ${thing}`,
      `The ${who}'s ${thing}`,
      `${thing} in ${where}`,
      `${random.pick(adjectives)} ${thing} from ${where}`,
      `A ${thing} for the ${who}`.replace(/^A (?=[AEIOU])/, 'An '),
    ])
    // A repeated name starts a new round before anything is yielded, so one generator never gives
    // the same name twice.
    if (names.has(name)) continue
    names.add(name)
    // The article is mended after the words are in place: `a architect` becomes `an architect`.
    const overview = random
      .pick(plots)
      .replace('{who}', who.toLowerCase())
      .replace('{where}', where)
      .replace(/\b([Aa]) (?=[aeiou])/g, '$1n ')
    // If no model has the wanted scene, any model serves. The title then takes that model's scene,
    // so scene and `art` still belong together.
    const { art, ...model } = random.pick(byScene.get(scene) ?? models)
    yield {
      name,
      overview,
      scene: model.scene,
      art,
      year: random.whole(1960, 2026),
      genres: random.some(genres, random.whole(1, 3)),
    }
  }
}

export function madeUpFilms(
  count: number,
  library: string,
  newId: (name: string) => string,
  models: Entry[],
  now: number,
) {
  const made: Entry[] = []
  // The generator never ends by itself; the check on `count` stops it. With the same models, a
  // larger `count` keeps the names already made and adds more after them.
  for (const title of madeUpTitles(randomOf(`films ${library}`), models)) {
    if (made.length === count) break
    made.push(filmEntry({ ...title, id: newId(title.name), library }, now))
  }
  return made
}
