import { byDiscAndTrack } from '../albums.ts'
import type { DownloadRecord } from '../records.ts'

/** The newest first; the episodes of a series and the tracks of an album stand together, each in its order. */
export function inOrder(records: readonly DownloadRecord[]): DownloadRecord[] {
  const groups = new Map<string, DownloadRecord[]>()
  for (const record of [...records].sort((a, b) => b.createdAt - a.createdAt)) {
    const group = record.seriesId || record.album?.id || record.key
    groups.set(group, [...(groups.get(group) ?? []), record])
  }
  const place = ({ season = 0, episode = 0 }: DownloadRecord) => [season, episode] as const
  return [...groups.values()].flatMap((group) =>
    group.sort((a, b) => place(a)[0] - place(b)[0] || place(a)[1] - place(b)[1] || byDiscAndTrack(a, b)),
  )
}
