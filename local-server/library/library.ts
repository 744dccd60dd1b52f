/*
 * Holds the titles of one server, decides who may open them and shapes them for a profile. The
 * samples are made once per process and shared, so each library puts them in a map of its own, and
 * an entry counts as here when its id is in that map. Lists derived from the map are kept by name
 * until `changed` drops them and tells the accounts. What a profile has seen sits in a `Viewer`,
 * made on first use.
 */
import type { LibraryItem, LibraryItemDetail, Library as LibraryRecord } from '#library/records.ts'
import type { ProfileState, Session } from '../accounts/state.ts'
import { absent, refuse } from '../handlers.ts'
import type { Household } from '../household.ts'
import { sampleCollections } from './titles/collections.ts'
import { createIds, type Entry, slug } from './titles/entries.ts'
import { films, madeUpFilms } from './titles/films.ts'
import { albumsElsewhere, music } from './titles/music.ts'
import { madeUpSeries, series } from './titles/series.ts'
import { createViewer, nextEpisode, type Viewer } from './viewers.ts'

interface Titles {
  /** Films and series, and artists with their albums. */
  library: Entry[]
  /** Titles that exist, but not here: they can be requested. */
  elsewhere: Entry[]
}

let titles: Titles | undefined

/** The same for every server of this process; what changes is kept in `Library`. */
export function sampleTitles(): Titles {
  if (titles) return titles
  const [newId, now] = [createIds(), Date.now()]
  const library = [...films(newId, now), ...series(newId, now), ...music(newId, now)]
  const models = library.filter(isFilm)
  const elsewhere = [
    ...madeUpFilms(220, 'films', newId, models, now),
    ...madeUpSeries(90, newId, models, now),
    ...albumsElsewhere(
      library.filter(({ item }) => item.kind === 'artist'),
      newId,
      now,
    ),
  ]
  titles = { library, elsewhere }
  return titles
}

const isFilm = ({ item }: Entry) => item.kind === 'film'

/** Somebody of the household, signed in or not. */
export type Person = Pick<Session, 'account' | 'profile'>

/**
 * `mayOpen` works without a profile, whereas `viewer`, and with it `view` and `detail`, stops here
 * with 409 until one is chosen.
 */
export const profileOf = ({ profile }: Person): ProfileState => {
  if (!profile) throw refuse(409, 'profile_required')
  return profile
}

/** The highest age that somebody may see. */
function capOf({ account, profile }: Person): number {
  // The profile's own cap comes first, then 6 for children, and 99 stands for no limit. The lower
  // of this and the share's cap holds: a profile cap of 12 under a share of 16 gives 12. An
  // admin's share is not looked at, but the cap of an admin's profile still applies.
  const own = profile?.rating_cap ? Number.parseInt(profile.rating_cap, 10) : profile?.kids ? 6 : 99
  return Math.min(own, account.role === 'admin' ? 99 : (account.share?.rating_cap ?? 99))
}

let wholes: Map<string, Entry> | undefined

/** The series of a season or an episode, the artist of an album or a track; else the entry itself. */
function wholeOf(entry: Entry): Entry {
  if (!wholes) {
    const { library, elsewhere } = sampleTitles()
    const parts = ({ children, missing = [] }: Entry): Entry[] =>
      [...children, ...missing].flatMap((child) => [child, ...parts(child)])
    // Missing parts are indexed too, so a season that arrives later already leads to its series.
    // Top-level titles are not in the map and fall back to themselves below.
    wholes = new Map([...library, ...elsewhere].flatMap((whole) => parts(whole).map(({ item }) => [item.id, whole])))
  }
  return wholes.get(entry.item.id) ?? entry
}

/** A library keeps its titles in a folder per decade, such as `classics/1920s`. */
const folderOf = ({ library, item: { year = 0 } }: Entry) => `${library}/${Math.floor(year / 10) * 10}s`

/**
 * An admin has everything and an account without a share nothing. Folders and collections are
 * tested against the whole, so an episode is shared with its series and not by its own year.
 */
function isShared({ role, share }: Person['account'], entry: Entry): boolean {
  if (role === 'admin') return true
  if (!share) return false
  if (share.all_libraries || share.libraries.includes(entry.library)) return true
  const whole = wholeOf(entry)
  return (
    share.folders.includes(folderOf(whole)) ||
    sampleCollections.some(({ id, holds }) => share.collections.includes(id) && holds(whole))
  )
}

export const mayOpen = (person: Person, entry: Entry): boolean =>
  entry.age <= capOf(person) && isShared(person.account, entry)

export type Library = ReturnType<typeof createLibrary>

export function createLibrary({ now, hub, accounts }: Household) {
  const { library, elsewhere } = sampleTitles()
  const libraries: LibraryRecord[] = [
    { id: 'films', name: 'Films', kind: 'movies' },
    { id: 'classics', name: 'Classics', kind: 'movies' },
    { id: 'series', name: 'Series', kind: 'series' },
    { id: 'music', name: 'Music', kind: 'music' },
  ]
  const entries = new Map<string, Entry>()
  // Keyed by the profile object and held weakly: once nothing else refers to the profile, its
  // viewer can go too.
  const viewers = new WeakMap<ProfileState, Viewer>()
  let lists = new Map<string, Entry[]>()

  // Replaces any entry with the same id and goes down through the children. Parts under `missing`
  // are not entered, so they cannot be found until they arrive.
  const enter = (entry: Entry): void => {
    entries.set(entry.item.id, entry)
    entry.children.forEach(enter)
  }
  library.forEach(enter)

  // Must follow each change to `entries`, or the kept lists would go on showing titles that are
  // gone.
  const changed = () => {
    lists = new Map()
    for (const account of accounts.values()) hub.send(account.id, { type: 'library.index_changed' })
  }

  /** A list that is kept until titles come or go: to sort thousands of names takes its time. */
  function list(name: string, make: (all: Entry[]) => Entry[]): Entry[] {
    // `make` runs once per name until the next change. A name must therefore stand for one fixed
    // selection that depends on no person, and callers must not sort the result in place, as
    // everybody gets the same array.
    const made = lists.get(name) ?? make([...entries.values()])
    lists.set(name, made)
    return made
  }

  const listTitles = () =>
    list('titles', (all) => all.filter(({ item }) => item.kind === 'film' || item.kind === 'series'))

  function viewer(person: Person): Viewer {
    const profile = profileOf(person)
    const known = viewers.get(profile)
    if (known) return known
    // Taken once, from what the person may open at that moment; later changes to the library do
    // not rebuild the viewer.
    const own = listTitles().filter((entry) => mayOpen(person, entry))
    const made = createViewer(profile, own, leavesOf, now())
    viewers.set(profile, made)
    return made
  }

  // Removed items stay in their parent's `children`, so presence is checked here. The result is a
  // new array, which `leavesOf` may sort without touching the entry.
  const childrenOf = ({ children }: Entry): Entry[] => children.filter(({ item }) => entries.has(item.id))

  /** The episodes of a series or season in the order in which one watches them, the tracks of an album, or the item itself. */
  function leavesOf(entry: Entry): Entry[] {
    const children = childrenOf(entry)
    // Looks at the stored children, not those still here: an album whose tracks were all removed
    // gives an empty list and does not become its own leaf.
    if (entry.item.kind !== 'series') return entry.children.length > 0 ? children : [entry]
    // Season 0 and a season without a number sort last, so 0, 1, 2 are watched as 1, 2, 0.
    const number = ({ item }: Entry) => item.season_number || Number.POSITIVE_INFINITY
    return children.sort((a, b) => number(a) - number(b)).flatMap(childrenOf)
  }

  /** An item as somebody's profile sees it. */
  function view(person: Person, entry: Entry): LibraryItem {
    const { item } = entry
    const { seen } = viewer(person)
    if (item.kind === 'film' || item.kind === 'episode') {
      const own = seen.get(item.id)
      if (!own) return item
      const { position_s, duration_s, watched } = own
      // A finished title shows only the mark, so no old position appears beside it.
      return { ...item, watch: watched ? { watched } : { position_s, duration_s } }
    }
    if (item.kind === 'season') return { ...item, episode_count: childrenOf(entry).length }
    if (item.kind !== 'series') return item.child_count ? { ...item, child_count: childrenOf(entry).length } : item
    const episodes = leavesOf(entry)
    const episodes_watched = episodes.filter((episode) => seen.get(episode.item.id)?.watched).length
    // `has_new` is taken out so that it can return only while episodes remain unwatched: with 8 of
    // 8 watched it is gone.
    const { has_new, ...rest } = item
    return {
      ...rest,
      episode_count: episodes.length,
      episodes_watched,
      ...(has_new && episodes_watched < episodes.length && { has_new }),
    }
  }

  return {
    libraries,
    elsewhere,
    list,
    listTitles,
    childrenOf,
    leavesOf,
    viewer,
    view,

    // Checks no access, so answers to a person need `open` or `mayOpen` as well.
    find: (id: string) => entries.get(id),

    open(person: Person, id: string): Entry {
      // An unknown id and one that the person may not open end the same way, so the answer does
      // not reveal that a title exists.
      const entry = entries.get(id)
      return entry && mayOpen(person, entry) ? entry : absent()
    },

    detail(person: Person, entry: Entry): LibraryItemDetail {
      const own = viewer(person)
      const detail: LibraryItemDetail = { ...view(person, entry), ...entry.extra() }
      const thread = own.seen.get(entry.item.id)?.thread
      if (thread?.length) detail.thread = thread
      if (entry.item.kind === 'series') {
        const next = nextEpisode(own, leavesOf(entry))
        // Seasons whose episodes have all been removed are not counted.
        detail.season_count = childrenOf(entry).filter((season) => childrenOf(season).length > 0).length
        if (next) detail.next_episode_id = next.item.id
      }
      return detail
    },

    /** A title has come, or only the named seasons of a series. */
    arrive(entry: Entry, seasons: number[] = []): void {
      const known = entries.get(entry.item.id)
      // A copy is changed, because the sample entries are shared by all libraries of the process.
      // A title known before keeps its `added_at`; only `updated_at` moves.
      const come = { ...(known ?? entry), added_at: known?.added_at ?? now(), updated_at: now() }
      if (entry.item.kind === 'series') {
        const here = known?.children ?? []
        // For a series not here yet, all its seasons are still away. With season 1 here, 2 and 3
        // missing and `[2]` named, the children become 1 and 2, and 3 stays missing. No named
        // seasons means all of them.
        const away = known ? (known.missing ?? []) : entry.children
        const wanted = ({ item }: Entry) => seasons.length === 0 || seasons.includes(item.season_number ?? 0)
        const arrived = away.filter(wanted)
        come.children = [
          ...here.filter(({ item }) => !arrived.some((season) => season.item.id === item.id)),
          ...arrived,
        ]
        come.missing = away.filter((season) => !wanted(season))
      }
      enter(come)
      const artist = entries.get(entry.item.artists?.[0]?.id ?? '')
      // An album also joins its artist, again through a copy, since `childrenOf` starts from the
      // parent's list.
      if (artist) enter({ ...artist, children: [...artist.children, come] })
      changed()
    },

    /** Entries come back, or take the place of those with their ids. */
    put(...some: Entry[]): void {
      some.forEach(enter)
      if (some.length > 0) changed()
    },

    remove(...some: Entry[]): void {
      // Takes the parts along but leaves the parent's `children` as they are, so `put` can bring
      // an entry back into its old place by its id alone.
      const leave = ({ item, children }: Entry): void => {
        entries.delete(item.id)
        children.forEach(leave)
      }
      some.forEach(leave)
      if (some.length > 0) changed()
    },

    /** A further library with as many films as a measurement needs. */
    addLibrary({ id, name, titles }: { id: string; name: string; titles: number }): void {
      libraries.push({ id, name, kind: 'movies' })
      // The library's id begins each film's id, so equal titles in two added libraries stay apart.
      madeUpFilms(titles, id, (title) => `${id}-${slug(title)}`, library.filter(isFilm), now()).forEach(enter)
      changed()
    },
  }
}
