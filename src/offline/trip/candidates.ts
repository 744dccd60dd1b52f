/*
 * Turns the rows of the home screen into the flat list of titles that a trip is planned from.
 * upNext finds the episode to watch next for each series, the caller reads what follows it, and
 * tripCandidates joins both with films and albums. The order of the result matters, as the planner
 * takes titles from the front until the time is covered.
 */
import type { HomeEntry, HomeRow, LibraryItem } from '#library/records.ts'
import { episodeLine } from '../manager/fields.ts'
import type { DownloadCard } from '../records.ts'

/**
 * The order is the priority: series come first and music last.
 */
export const TRIP_GROUPS = ['series', 'continue', 'movies', 'music'] as const

export type TripGroup = (typeof TRIP_GROUPS)[number]

export interface TripCandidate {
  id: string
  kind: 'film' | 'episode' | 'album'
  group: TripGroup
  /** 0 when nobody knows. */
  runtimeS: number
  /**
   * Set for episodes alone; the planner uses it to let series take turns and to limit them.
   */
  seriesId?: string | undefined
  /** What is left of a title that was begun. */
  watchS?: number | undefined
  card: DownloadCard
}

/** The episodes that follow the next one, by series. */
export type NextEpisodes = ReadonlyMap<string, readonly LibraryItem[]>

/**
 * The subtitle and the runtime are left out when empty or 0, so the card has no such key.
 */
export function tripCard(item: LibraryItem): DownloadCard {
  const { id, name, kind, image, runtime_s } = item
  const subtitle = episodeLine(item)
  return {
    id,
    name,
    kind,
    imageRef: image?.ref,
    ...(subtitle && { subtitle }),
    ...(runtime_s && { runtimeS: runtime_s }),
  }
}

function candidateOf(group: TripGroup, { item, resume }: Pick<HomeEntry, 'item' | 'resume'>): TripCandidate {
  const { id, runtime_s: runtimeS = 0 } = item
  const kind = item.kind === 'album' || item.kind === 'episode' ? item.kind : 'film'
  // 30 s into 100 s leaves 70. With an unknown runtime of 0 the result is negative, and `watchS`
  // stays undefined.
  const leftS = resume ? runtimeS - resume.position_s : 0
  return {
    id,
    kind,
    group,
    runtimeS,
    card: tripCard(item),
    seriesId: kind === 'episode' ? item.series_id : undefined,
    watchS: leftS > 0 ? leftS : undefined,
  }
}

const entriesOf = (rows: readonly HomeRow[], kind: string) => rows.find((row) => row.kind === kind)?.items ?? []

/** The episode to watch next, by series. */
export function upNext(rows: readonly HomeRow[]): Map<string, LibraryItem> {
  const next = new Map<string, LibraryItem>()
  for (const entry of entriesOf(rows, 'continue')) {
    const { kind, series_id } = entry.item
    // The first entry of a series wins, and the map keeps the order of the row.
    if (entry.next && kind === 'episode' && series_id && !next.has(series_id)) next.set(series_id, entry.item)
  }
  return next
}

/** A title may come more than once. */
export function tripCandidates(
  rows: readonly HomeRow[],
  groups: readonly TripGroup[],
  nextEpisodes: NextEpisodes,
): TripCandidate[] {
  // Passes on the item without its `resume`, and drops other kinds, such as a series on the
  // watchlist.
  const titles = (row: string, kind: string) =>
    entriesOf(rows, row).flatMap(({ item }) => (item.kind === kind ? [{ item }] : []))
  const entries = {
    series: [...upNext(rows)]
      .flatMap(([seriesId, episode]) => [episode, ...(nextEpisodes.get(seriesId) ?? [])])
      .map((item) => ({ item })),
    continue: entriesOf(rows, 'continue').filter(({ resume }) => resume),
    movies: [...titles('watchlist', 'film'), ...titles('new_films', 'film')],
    music: titles('new_music', 'album'),
  }
  // Filters the constant and not `groups`, so the caller's order and duplicates have no effect.
  return TRIP_GROUPS.filter((group) => groups.includes(group)).flatMap((group) =>
    entries[group].map((entry) => candidateOf(group, entry)),
  )
}
