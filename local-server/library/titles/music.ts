/*
 * Builds artists holding albums holding tracks, from the tables `artists` and `albums`. One map
 * keeps a single entry per artist name, so an artist found in both tables collects the albums of
 * both. Scenes, runtimes and dates are drawn from generators seeded with ids, and track names from
 * ones seeded with names. `albumsElsewhere` makes further albums for the same artists without
 * adding them to their children.
 */
import type { LibraryItem } from '#library/records.ts'
import type { Scene } from '../artwork/scenes.ts'
import { type Random, randomOf } from '../random.ts'
import { DAY, type Entry, picture } from './entries.ts'
import { addedAt, isRussian } from './films.ts'
import { face } from './people.ts'
import { table, words } from './tables.ts'

/**
 * Scenes are drawn evenly from 22 places, so `glows`, listed twice, comes up twice as often as the
 * others. Adding or moving one changes the scenes of existing albums.
 */
const coverScenes: Scene[] = [
  ...([
    'glows',
    'glows',
    'threads',
    'dots',
    'waves',
    'rings',
    'shapes',
    'cutouts',
    'deco',
    'beams',
    'mountains',
  ] as const),
  ...(['sea', 'forest', 'desert', 'city', 'road', 'space', 'field', 'deepSea', 'rails', 'snow', 'stage'] as const),
]

interface AlbumFacts {
  id: string
  name: string
  year: number
  genre: string
  artist: Entry
  scene?: Scene
  /** Per disc. */
  tracks: string[][]
  /**
   * When false, the tracks carry no `track_number`; their ids still count them.
   */
  numbered: boolean
}

function albumEntry({ id, name, year, genre, artist, scene, tracks, numbered }: AlbumFacts, now: number): Entry {
  const random = randomOf(`album ${id}`)
  const artists = [{ id: artist.item.id, name: artist.item.name }]
  const lossless = random.chance(0.55)
  const item: LibraryItem = {
    id,
    kind: 'album',
    name,
    year,
    artists,
    child_count: tracks.flat().length,
    ...(!random.chance(0.02) && { image: picture(`${id}.cover`) }),
    ...(lossless && { lossless }),
  }
  // Library, age and language come from the artist. What differs for an album has to follow the
  // spread, or the artist's value would stay.
  const album: Entry = {
    ...artist,
    item,
    added_at: addedAt(random, now, year),
    genres: [genre],
    score: 0,
    scene: scene ?? random.pick(coverScenes),
    art: id,
    children: [],
    extra: () => ({ genres: [genre] }),
  }
  // Tracks copy the album, so it must be complete before they are made; that is why its children
  // are filled in afterwards.
  album.children = tracks.flatMap((disc, d) =>
    disc.map((title, t): Entry => {
      // The third track of the second disc of `x` gets the id `x-2-03`; the padding keeps up to 99
      // tracks in order when sorted as text.
      const track: LibraryItem = {
        id: `${id}-${d + 1}-${String(t + 1).padStart(2, '0')}`,
        kind: 'track',
        name: title,
        runtime_s: random.whole(genre === 'Classical' ? 95 : 140, genre === 'Ambient' ? 520 : 330),
        artists,
        album_id: id,
        album_name: name,
        ...(item.image && { image: item.image }),
        ...(tracks.length > 1 && { disc_number: d + 1 }),
        ...(numbered && { track_number: t + 1 }),
        ...(lossless && { lossless }),
      }
      // A track shares the album's date, scene and `art`, but needs its own children and details,
      // or it would point at the album's.
      return { ...album, item: track, children: [], extra: () => ({}) }
    }),
  )
  return album
}

/**
 * A group's picture is named after its size, as in `.band3`, and `drawingOf` reads a single digit
 * there, so `people` must stay below 10.
 */
function artistEntry(id: string, name: string, genre: string, people: number, now: number): Entry {
  const random = randomOf(`artist ${id}`)
  return {
    item: {
      id,
      kind: 'artist',
      name,
      image: people > 1 ? picture(`${name}.band${people}`) : face(name),
      ...(random.chance(0.6) && { backdrop: picture(`${id}.backdrop`) }),
    },
    library: 'music',
    age: 0,
    added_at: now - random.between(60, 1500) * DAY,
    updated_at: 0,
    language: isRussian(name) ? 'ru' : 'en',
    genres: [genre],
    score: 0,
    scene: random.pick(coverScenes),
    art: id,
    children: [],
    extra: () => ({}),
  }
}

const trackNames = (random: Random, russian: boolean): string[] =>
  random.some(words(russian ? 'песни' : 'songs'), random.whole(8, 13))

/** The artists with their albums and tracks. */
export function music(newId: (name: string) => string, now: number): Entry[] {
  const artists = new Map<string, Entry>()
  // Genre and number of people count only when a name is first seen. The `artists` table is read
  // first, so its values win; a name that appears only in `albums` becomes a soloist.
  const artistOf = (name: string, genre: string, people = 1) => {
    const known = artists.get(name) ?? artistEntry(newId(name), name, genre, people, now)
    artists.set(name, known)
    return known
  }
  const add = (facts: Omit<AlbumFacts, 'id'>) =>
    facts.artist.children.push(albumEntry({ ...facts, id: newId(facts.name) }, now))

  for (const { name, people, genre, albums } of table<'name' | 'people' | 'genre' | 'albums'>('artists')) {
    const artist = artistOf(name, genre, Number(people))
    for (const album of albums.split('; ')) {
      // The first group is greedy, so only the last four digits are the year: `Route 1965 1972` is
      // `Route 1965` from 1972.
      const [, title = album, year] = /^(.*) (\d{4})$/.exec(album) ?? []
      const tracks = [trackNames(randomOf(`tracks ${name} ${title}`), artist.language === 'ru')]
      // Home recordings come without numbers.
      add({ name: title, year: Number(year), genre, artist, tracks, numbered: name !== 'Kitchen Tapes' })
    }
  }
  for (const row of table<'artist' | 'genre' | 'name' | 'year' | 'scene' | 'tracks'>('albums')) {
    // Discs are parted by slashes and tracks by semicolons: `a; b // c` gives two discs, with two
    // tracks and one.
    const tracks = row.tracks.split(' // ').map((disc) => disc.split('; '))
    const artist = artistOf(row.artist, row.genre)
    // The row is spread first, because its year, artist and tracks are plain text that the later
    // values must replace.
    add({ ...row, year: Number(row.year), scene: row.scene as Scene, artist, tracks, numbered: true })
  }
  // Counted after both tables, since either may add albums to an artist.
  for (const artist of artists.values()) artist.item.child_count = artist.children.length
  return [...artists.values()]
}

/** Albums that the library lacks, by artists it knows. */
export function albumsElsewhere(artists: Entry[], newId: (name: string) => string, now: number): Entry[] {
  return artists
    .filter(({ genres }) => genres[0] !== 'Classical')
    .flatMap((artist) => {
      // One generator per artist gives two different names first, then year and tracks for each
      // album in turn.
      const random = randomOf(`elsewhere ${artist.item.name}`)
      const russian = artist.language === 'ru'
      return random.some(words(russian ? 'песни' : 'songs'), 2).map((name) => {
        const year = random.whole(1990, 2026)
        const tracks = [trackNames(random, russian)]
        return albumEntry(
          { id: newId(name), name, year, genre: artist.genres[0] ?? '', artist, tracks, numbered: true },
          now,
        )
      })
    })
}
