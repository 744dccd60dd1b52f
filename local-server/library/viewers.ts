import type { RecentSearch, WatchThreadSpan } from '#library/records.ts'
import type { ProfileState } from '../accounts/state.ts'
import { type Random, randomOf } from './random.ts'
import { DAY, type Entry } from './titles/entries.ts'

/** How far a profile is in a film or an episode. */
export interface Seen {
  position_s: number
  duration_s: number
  watched: boolean
  /** When that was last told, in milliseconds. */
  at: number
  device?: string
  thread: WatchThreadSpan[]
  /** Taken out of "Continue watching" until it is played again. */
  put_away?: boolean
  /** Friends are not told. */
  private?: boolean
}

export interface Inbox {
  id: string
  item_id: string
  from: ProfileState
  note?: string
  at: number
}

/** What belongs to one profile. */
export interface Viewer {
  seen: Map<string, Seen>
  /** What plays on one of its devices, as long as that goes on telling. */
  playing?: { item_id: string; position_s: number; until?: number }
  /** Item id -> since when, the newest last. */
  watchlist: Map<string, number>
  favourites: Set<string>
  /** What its devices hold for offline use. */
  downloaded: Set<string>
  private: Set<string>
  inbox?: Inbox[]
  searches: RecentSearch[]
  /** The order of the home rows, once it was changed. */
  layout?: { id: string; hidden: boolean }[]
}

export const isBegun = (seen: Seen | undefined): seen is Seen => !!seen && !seen.watched && seen.position_s > 0

/** Where a series goes on: the episode that was begun last, else the one after the last that was watched. */
export function nextEpisode({ seen }: Viewer, episodes: Entry[]): Entry | undefined {
  const told = ({ item }: Entry) => seen.get(item.id)
  const begun = episodes.filter((episode) => isBegun(told(episode)))
  if (begun.length > 0) return begun.reduce((a, b) => ((told(b)?.at ?? 0) > (told(a)?.at ?? 0) ? b : a))
  const last = episodes.findLastIndex((episode) => told(episode)?.watched)
  return last < 0 ? undefined : episodes.slice(last + 1).find((episode) => !told(episode)?.watched)
}

export function mark({ seen }: Viewer, leaves: Entry[], watched: boolean, at: number): void {
  for (const { item } of leaves) {
    if (!watched) seen.delete(item.id)
    else {
      const { thread = [] } = seen.get(item.id) ?? {}
      seen.set(item.id, { position_s: 0, duration_s: item.runtime_s ?? 0, watched, at, thread })
    }
  }
}

export interface Progress {
  position_s: number
  duration_s: number
  device: string
  at: number
  private: boolean
  /** Where the credits begin, when that is known. */
  credits_s?: number | undefined
}

/** Players tell every ten seconds; one that was silent for this long is gone. */
const SILENCE_MS = 60_000

/** Whoever saw this much of a title has seen it. */
const SEEN = 0.95

/** A player tells how far it is: the title can be continued from there, or is watched. */
export function progress(viewer: Viewer, { item }: Entry, told: Progress): void {
  const { position_s, duration_s, device, at, credits_s = duration_s } = told
  const before = viewer.seen.get(item.id)
  const thread = [...(before?.thread ?? [])]
  const last = thread.at(-1)
  // Played on from where the last stretch ended, or jumped.
  if (last?.device === device && position_s >= last.to_s && position_s - last.to_s < 60) {
    thread[thread.length - 1] = { ...last, to_s: position_s }
  } else thread.push({ from_s: position_s, to_s: position_s, device })
  const watched = duration_s > 0 && position_s >= Math.min(credits_s, duration_s * SEEN)
  const seen: Seen = { position_s: watched ? 0 : position_s, duration_s, watched, at, device, thread }
  viewer.seen.set(item.id, { ...seen, ...(told.private && { private: true }) })
  if (told.private) delete viewer.playing
  else viewer.playing = { item_id: item.id, position_s, until: at + SILENCE_MS }
}

const screens = ['Living room TV', 'Phone', 'Laptop', 'Kitchen tablet']

function begin(viewer: Viewer, entry: Entry, share: number, at: number, random: Random): void {
  const duration_s = entry.item.runtime_s ?? 3000
  const position_s = Math.round(duration_s * share)
  const thread: WatchThreadSpan[] = []
  const parts = random.whole(1, 3)
  for (let i = 0; i < parts; i++) {
    const from_s = Math.round((position_s * i) / parts)
    thread.push({ from_s, to_s: Math.round((position_s * (i + 1)) / parts), device: random.pick(screens) })
  }
  const device = thread.at(-1)?.device ?? 'Phone'
  viewer.seen.set(entry.item.id, { position_s, duration_s, watched: false, at, device, thread })
}

/** What friends are in the middle of when the server starts; two of them in the same film. */
const playing: Record<string, string> = {
  Daniel: 'nosferatu',
  Ольга: 'nosferatu',
  Tom: 'greyfriars-lane-s1e03',
}

/** The sample household has a past: titles begun, series half watched, lists and searches. Others begin empty. */
export function createViewer(
  profile: ProfileState,
  titles: Entry[],
  episodesOf: (series: Entry) => Entry[],
  now: number,
): Viewer {
  const random = randomOf(`viewer ${profile.name}`)
  const viewer: Viewer = {
    seen: new Map(),
    watchlist: new Map(),
    favourites: new Set(),
    downloaded: new Set(),
    private: new Set(),
    searches: [],
  }
  if (!profile.has_past) return { ...viewer, inbox: [] }
  const films = random.some(
    titles.filter(({ item }) => item.kind === 'film'),
    70,
  )
  const series = random.some(
    titles.filter(({ item, genres }) => item.kind === 'series' && !genres.includes('Documentary')),
    14,
  )
  const ago = (days: number) => now - days * DAY
  const few = profile.kids ? 3 : 7

  for (const [i, film] of films.splice(0, few).entries()) {
    begin(viewer, film, random.between(0.08, 0.86), ago(0.1 + i * 1.3), random)
  }
  for (const film of films.splice(0, 30)) mark(viewer, [film], true, ago(random.between(3, 300)))
  for (const [i, show] of series.splice(0, few + 2).entries()) {
    const episodes = episodesOf(show)
    const at = random.whole(1, Math.max(1, Math.floor(episodes.length / 2)))
    for (const [k, episode] of episodes.slice(0, at).entries())
      mark(viewer, [episode], true, ago(1 + i * 1.7 + (at - k) * 0.4))
    const current = episodes[at]
    if (current && i % 3 < 2) begin(viewer, current, random.between(0.1, 0.8), ago(0.4 + i * 1.7), random)
    // Begun months ago and never finished, while the series went on.
    if (episodes[0] && i === 0) begin(viewer, episodes[0], 0.3, ago(90), random)
  }
  for (const show of series.splice(0, 1)) mark(viewer, episodesOf(show), true, ago(40))

  for (const [i, entry] of [...films.splice(0, 9), ...series.splice(0, 3)].entries()) {
    viewer.watchlist.set(entry.item.id, ago(30 - i * 2))
  }
  for (const film of films.splice(0, 6)) viewer.favourites.add(film.item.id)
  const searches = profile.kids ? ['bear', 'кот'] : ['Buster Keaton', 'lighthouse', 'Комедия', 'Fritz Lang']
  viewer.searches = searches.map((q, i) => ({ id: `search-${i + 1}`, q, at: new Date(ago(i + 0.5)).toISOString() }))
  const item_id = playing[profile.name]
  if (item_id) viewer.playing = { item_id, position_s: random.whole(300, 1500) }
  for (const film of films.splice(0, 2)) viewer.downloaded.add(film.item.id)
  // Tried long ago, and given up.
  for (const film of films.splice(0, 2)) {
    const duration_s = film.item.runtime_s ?? 3000
    const [position_s, at] = [Math.round(duration_s * random.between(0.05, 0.2)), ago(random.between(45, 250))]
    viewer.seen.set(film.item.id, { position_s, duration_s, watched: false, at, thread: [], put_away: true })
  }
  return viewer
}
