/*
 * Turns a library item into the subject that menus, marks and badges work on. A track's parent is
 * its album, any other kind's its series, and empty ids become undefined.
 */
import type { MenuSubject } from '#core/shell/menu-subject.ts'
import type { LibraryItem } from '../records.ts'

export function toMenuSubject(item: LibraryItem): MenuSubject {
  const { id, kind, name } = item
  return {
    id,
    kind,
    name,
    imageRef: item.image?.ref,
    runtimeS: item.runtime_s,
    watch: item.watch,
    episodesWatched: item.episodes_watched,
    episodeCount: item.episode_count,
    parentId: (kind === 'track' ? item.album_id : item.series_id) || undefined,
    seasonId: item.season_id || undefined,
    ...(kind === 'season' && { seasonNumber: item.season_number ?? 0, childCount: item.episode_count }),
  }
}
