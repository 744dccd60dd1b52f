/*
 * Finds the episodes before and after an open one through a callback that lists children, and
 * writes the line over an episode's title. findNeighbours starts one search in each direction.
 * Each looks within the open episode's season first and reads the seasons of the series only when
 * it stands at the edge of its own.
 */
import { factsLine } from '#core/plain/facts-line.ts'
import type { LibraryItem } from '#library/records.ts'

/** The episode before or after the open one. */
export interface EpisodeNeighbour {
  id: string
  name: string
  /** "2×05" */
  code: string
  image?: string | undefined
}

/** The members of a season or of a series. */
export type ListChildren = (itemId: string) => Promise<{ items: LibraryItem[] }>

/**
 * A listed season without a number counts as 0, and so is sorted among the specials.
 */
const seasonOf = ({ season_number = 0 }: LibraryItem) => season_number
const episodeOf = ({ episode_number = 0 }: LibraryItem) => episode_number

const neighbour = (episode: LibraryItem): EpisodeNeighbour => ({
  id: episode.id,
  name: episode.name,
  code: `${seasonOf(episode)}×${String(episodeOf(episode)).padStart(2, '0')}`,
  image: episode.image?.ref,
})

/** What stands over an episode's title: "The Lighthouse · S2 E5". */
export function episodeKicker(item: LibraryItem): string {
  const number = item.season_number === undefined ? '' : `S${item.season_number} E${episodeOf(item)}`
  return factsLine(item.series_name, number)
}

/** Across the seasons; specials stay among themselves. */
async function findNeighbour(
  item: LibraryItem,
  direction: 1 | -1,
  children: ListChildren,
): Promise<EpisodeNeighbour | undefined> {
  if (item.kind !== 'episode' || !item.season_id) return
  const episodesOf = async (seasonId: string) =>
    (await children(seasonId)).items
      .filter(({ kind }) => kind === 'episode')
      .sort((a, b) => episodeOf(a) - episodeOf(b))

  const siblings = await episodesOf(item.season_id)
  const place = siblings.findIndex(({ id }) => id === item.id)
  const sibling = siblings[place + direction]
  // A place of -1 means the open episode is missing from its own season's list. Without this
  // check, -1 + 1 would offer the first episode as the next one.
  if (place < 0 || sibling) return place < 0 || !sibling ? undefined : neighbour(sibling)
  if (!item.series_id) return

  const special = item.season_number === 0
  const seasons = (await children(item.series_id)).items
    .filter((each) => each.kind === 'season' && (seasonOf(each) === 0) === special)
    .sort((a, b) => seasonOf(a) - seasonOf(b))
  const here = seasons.findIndex(({ id }) => id === item.season_id)
  // The nearest season comes first either way: back from season 3 the order is 2, then 1.
  const further = direction > 0 ? seasons.slice(here + 1) : seasons.slice(0, here).reverse()
  for (const season of further) {
    // Going back enters a season at its last episode, going on at its first. An empty season gives
    // undefined and the loop moves on.
    const episode = (await episodesOf(season.id)).at(direction > 0 ? 0 : -1)
    if (episode) return neighbour(episode)
  }
  return
}

/** The episodes around an item; one that cannot be found out is left out. */
export async function findNeighbours(item: LibraryItem, children: ListChildren) {
  const lists = new Map<string, ReturnType<ListChildren>>()
  const once: ListChildren = (id) => {
    // The promise itself is stored, so the second search shares a request that is still running.
    const list = lists.get(id) ?? children(id)
    lists.set(id, list)
    return list
  }
  // Each direction catches its own failure, so one can fail while the other still answers.
  const find = (direction: 1 | -1) => findNeighbour(item, direction, once).catch(() => undefined)
  const [next, previous] = await Promise.all([find(1), find(-1)])
  return { next, previous }
}
