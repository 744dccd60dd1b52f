/*
 * Builds an outside catalogue of films, series and albums from the sample library and from titles
 * that exist only elsewhere. Entries are turned into cards, full title pages, albums and people,
 * each with what the asking person has of it: whether it is in the library and whether it was
 * requested. Lists are made per kind and then filtered by what that person may open. Refs link the
 * answers to each other, and a ref that comes back is either compared with those of all entries or
 * read for the name at its end.
 */
import type { CatalogueAlbum, CatalogueCard, CatalogueKind, CatalogueTitle, CatalogueVideo } from '#discover/records.ts'
import type { Library, Person } from '../library/library.ts'
import { mayOpen } from '../library/library.ts'
import { hashOf, randomOf } from '../library/random.ts'
import { has } from '../library/text.ts'
import { type Entry, slug } from '../library/titles/entries.ts'
import { face } from '../library/titles/people.ts'
import { lifeOf, rolesOf, studioOf } from './people.ts'
import type { Requests } from './requests.ts'

/** How the catalogue calls a title. */
export const refOf = ({ item }: Entry): string =>
  item.kind === 'album' ? `mb:album:${item.id}` : `tmdb:${item.kind}:${hashOf(item.id)}`

/**
 * Holds the name itself, so `nameOf` can read it back; a film's or series' ref holds a hash and
 * can only be found by comparing.
 */
const personRef = (name: string) => `tmdb:person:${name}`
/**
 * The two prefixes differ for display only, since `nameOf` skips them: `tmdb:network:X` and
 * `tmdb:studio:X` lead to the same name.
 */
const studioRef = (kind: string, name: string) => `tmdb:${kind === 'series' ? 'network' : 'studio'}:${name}`
/** The name at the end of a person's or studio's ref. */
const nameOf = (ref: string) => ref.split(':').slice(2).join(':')

export const kinds: readonly CatalogueKind[] = ['film', 'series']

/** The source has no page of series for these. */
const filmGenres = ['Song, dance and revue']

const videoTypes = ['trailer', 'teaser', 'featurette', 'clip', 'behind_the_scenes']

/** Eleven letters, as the video site names its videos. */
const videoKey = (word: string) =>
  (hashOf(word).toString(36) + hashOf(`${word}!`).toString(36)).padEnd(11, 'x').slice(0, 11)

export function videosOf({ item }: Entry): CatalogueVideo[] {
  // Seeded with the item's id, so each title has its own choice of videos.
  const random = randomOf(`videos ${item.id}`)
  // The first video bears the title's own name, the second the name with `, 2`, and so on.
  return random.some(videoTypes, random.whole(0, 3)).map((type, i) => ({
    key: videoKey(`${item.id} ${type}`),
    name: i === 0 ? item.name : `${item.name}, ${i + 1}`,
    type,
  }))
}

export type Catalogue = ReturnType<typeof createCatalogue>

/**
 * A field that is absent or empty doesn't narrow the search.
 */
export interface Wanted {
  q?: string | undefined
  /**
   * Either the id from `genreId` or the slug of the name.
   */
  genre?: string | undefined
  /**
   * A single year such as `1994` or a decade such as `1990s`.
   */
  year?: string | undefined
  rating?: number | undefined
  studio?: string | undefined
}

export function createCatalogue(library: Library, requests: Requests) {
  const everything = () =>
    library.list('catalogue', (all) => [...all.filter(({ item }) => isTitle(item.kind)), ...away()])
  // Keeps seasons, episodes and other parts out of the catalogue.
  const isTitle = (kind: string) => kind === 'film' || kind === 'series' || kind === 'album'
  // Leaves out what the library has by now, so no title is listed twice.
  const away = () => library.elsewhere.filter(({ item }) => !library.find(item.id))
  const genreNames = [...new Set(library.listTitles().flatMap(({ genres }) => genres))]
  // The id is the place in a list that is made once at the start, so the first genre is `10`. The
  // ids hold as long as that list isn't rebuilt.
  const genreId = (name: string) => String(genreNames.indexOf(name) + 10)

  // Absent facts leave their key out altogether instead of setting it to undefined.
  const stateOf = (entry: Entry, person: Person) => {
    const here = library.find(entry.item.id)
    const request = requests.of(refOf(entry), person)
    return { ...(here && { in_library: { item_id: entry.item.id } }), ...(request && { request }) }
  }

  function card(entry: Entry, person: Person): CatalogueCard {
    const { kind, name, year, image } = entry.item
    return {
      ref: refOf(entry),
      kind: kind as CatalogueKind,
      name,
      ...(year && { year }),
      score: entry.score,
      ...(image && { poster: image }),
      ...stateOf(entry, person),
    }
  }

  /** Titles of a kind that a person may see, best known first. */
  function titles(kind: string, person: Person): Entry[] {
    // The order by hash is arbitrary but stays the same from call to call. The list's name
    // contains only the kind, so the filter by person must stay outside it, or one person's view
    // could be served to another.
    const known = library.list(`catalogue ${kind}`, () =>
      everything()
        .filter(({ item }) => item.kind === kind)
        .sort((a, b) => hashOf(a.item.id) - hashOf(b.item.id)),
    )
    return known.filter((entry) => mayOpen(person, entry))
  }

  // Ranks titles of the same kind by what they share: 2 for each genre, 2 for the scene, 3 for the
  // language. Two common genres and the language make 7 and come before one genre and the scene
  // with 4. Ties keep the order of `titles`, and nothing has to be shared to fill the 14 places.
  function similar(entry: Entry, person: Person): Entry[] {
    const near = ({ scene, genres, language }: Entry) =>
      genres.filter((genre) => entry.genres.includes(genre)).length * 2 +
      (scene === entry.scene ? 2 : 0) +
      (language === entry.language ? 3 : 0)
    return titles(entry.item.kind, person)
      .filter(({ item }) => item.id !== entry.item.id)
      .map((other) => [other, near(other)] as const)
      .sort(([, a], [, b]) => b - a)
      .slice(0, 14)
      .map(([other]) => other)
  }

  // Directors come before the cast, and who does both is named twice.
  const peopleOf = (entry: Entry): string[] => {
    const { cast = [], directors = [] } = entry.extra()
    return [...directors, ...cast].map(({ name }) => name)
  }

  return {
    card,
    titles,
    similar,
    peopleOf,
    // Every genre has films; series are left out for those in `filmGenres`.
    genres: () =>
      genreNames.map((name) => ({
        id: genreId(name),
        name,
        kinds: kinds.filter((kind) => kind === 'film' || !filmGenres.includes(name)),
      })),

    studio(ref: string) {
      const name = nameOf(ref)
      // A name that no title carries gives undefined, so invented studios have no page.
      return everything().some((entry) => entry.extra().studios?.includes(name)) ? studioOf(name) : undefined
    },

    // A title the person may not open looks the same as one that doesn't exist.
    find: (ref: string, person: Person) => everything().find((entry) => refOf(entry) === ref && mayOpen(person, entry)),

    // The entry is taken apart for its item and put together again where `refOf` and `stateOf`
    // need the whole.
    album({ item, ...entry }: Entry, person: Person): CatalogueAlbum {
      const { name, year, artists = [] } = item
      const artist = artists.map((each) => each.name).join(', ')
      return {
        ref: refOf({ item, ...entry }),
        name,
        artist,
        ...(year && { year }),
        ...stateOf({ item, ...entry }, person),
      }
    },

    // All conditions must hold together. A studio is compared by name, and the rating is a lower
    // bound that includes its own value.
    matches(entry: Entry, { q, genre, year, rating, studio }: Wanted): boolean {
      const { name, year: own = 0, artists = [] } = entry.item
      // `1990s` gives 1990, which then covers 1990 to 1999; a plain year leaves this undefined and
      // must match exactly.
      const decade = year?.endsWith('s') ? Number.parseInt(year, 10) : undefined
      return (
        (!q || has(q, name, ...artists.map((artist) => artist.name))) &&
        (!genre || entry.genres.some((each) => genreId(each) === genre || slug(each) === genre)) &&
        (!year || (decade ? own >= decade && own < decade + 10 : own === Number(year))) &&
        entry.score >= (rating ?? 0) &&
        (!studio || entry.extra().studios?.includes(nameOf(studio)) === true)
      )
    },

    title(entry: Entry, person: Person): CatalogueTitle {
      const { item, genres, score } = entry
      const { cast = [], directors = [], studios = [], tagline, original_title } = entry.extra()
      const here = library.find(item.id)
      // The library's own entry goes first, since its seasons may differ from the catalogue's.
      // Missing ones are added, so the count covers the whole series; it takes each number once
      // and skips season 0.
      const seasons = [...(here ?? entry).children, ...((here ?? entry).missing ?? [])]
      // Undefined for a title that isn't in the library, where no season can be called missing.
      const missing = here?.missing?.map((season) => season.item.season_number ?? 0)
      const kind = item.kind as CatalogueKind
      return {
        ...card(entry, person),
        ...(original_title && { original_name: original_title }),
        ...(item.end_year && { end_year: item.end_year }),
        ...(item.overview && { overview: item.overview }),
        ...(tagline && { tagline }),
        ...(kind === 'film'
          ? { runtime_minutes: Math.round((item.runtime_s ?? 0) / 60) }
          : { season_count: new Set(seasons.map((season) => season.item.season_number).filter(Boolean)).size }),
        score,
        age_label: `${entry.age}+`,
        genres,
        genre_links: genres.map((name) => ({ id: genreId(name), name })),
        ...(item.backdrop && { backdrop: item.backdrop }),
        cast: cast.map(({ name, role, photo }) => ({
          name,
          person: personRef(name),
          ...(role && { character: role }),
          ...(photo && { photo }),
        })),
        crew: directors.map(({ name }) => ({ job: 'Director', name, person: personRef(name) })),
        studios: studios.map((name) => ({ ref: studioRef(kind, name), name })),
        videos: videosOf(entry),
        similar: similar(entry, person).map((each) => card(each, person)),
        ...(missing && missing.length > 0 && { missing_seasons: missing }),
        ...(kind === 'series' && here && { season_requests: requests.ofSeasons(refOf(entry), person) }),
      }
    },

    /** Who has two parts in a title has two credits for it. */
    person(ref: string, person: Person) {
      const name = nameOf(ref)
      // Draws only on films and series this person may open, newest first, with those without a
      // year at the end.
      const own = kinds
        .flatMap((kind) => titles(kind, person))
        .filter((entry) => peopleOf(entry).includes(name))
        .sort((a, b) => (b.item.year ?? 0) - (a.item.year ?? 0))
      // Someone known only from titles that are withheld is thus not found at all.
      if (own.length === 0) return
      // One credit per role, so a director who also acts in the film gets two for it.
      const credits = own.flatMap((entry) => rolesOf(name, entry).map((role) => ({ entry, role })))
      // A single credit as director is enough, however many acting roles there are.
      const department = credits.some(({ role }) => role === 'Director') ? 'Directing' : 'Acting'
      return { about: { ref, name, photo: face(name), department, ...lifeOf(name, own) }, credits }
    },
  }
}
