import type { LibraryItem } from '../../records.ts'

type Numbers = Pick<LibraryItem, 'season_number' | 'episode_number'>

/** "1×02" */
export const episodeCode = ({ season_number = 0, episode_number = 0 }: Numbers): string =>
  `${season_number}×${String(episode_number).padStart(2, '0')}`

/** An episode beside the name of its series or season. */
export const episodeLabel = (name: string, episode: Numbers): string =>
  episode.season_number === undefined ? name : `${name}, ${episodeCode(episode)}`

/** How much of an episode is behind the viewer, 0 to 1. */
export function episodeProgress({ watch, runtime_s }: Pick<LibraryItem, 'watch' | 'runtime_s'>): number {
  const length = watch?.duration_s || runtime_s
  if (!watch?.position_s || watch.watched || !length) return 0
  return Math.min(1, watch.position_s / length)
}

/** The items as they are once marked: a mark takes the place of any progress. */
export const markListWatched = (list: readonly LibraryItem[], watched: boolean): LibraryItem[] =>
  list.map((item) => ({ ...item, watch: { watched } }))

const watchOf = ({ watch }: LibraryItem) => `${watch?.watched ?? false} ${watch?.position_s ?? 0}`

/** With what somebody goes on who has watched since `before`: the episode they have come to, or the one after it. */
export function watchedOn(before: readonly LibraryItem[], now: readonly LibraryItem[]): LibraryItem | undefined {
  const seen = new Map(before.map((episode) => [episode.id, watchOf(episode)]))
  const reached = now.filter((episode) => (seen.get(episode.id) ?? watchOf(episode)) !== watchOf(episode)).at(-1)
  if (!reached?.watch?.watched) return reached
  const next = now[now.indexOf(reached) + 1]
  // Specials are no sequel.
  return next && !next.season_number === !reached.season_number ? next : undefined
}
