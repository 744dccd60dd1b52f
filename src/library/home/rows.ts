import { itemPath } from '#core/ui/text.ts'
import type { HomeEntry, HomeRow, LeavingSoonEntry } from '../records.ts'

/** How often what friends watch is read again. */
export const homeRefreshMs = 30_000

/** What makes two entries the same; the continue row shows one episode of a series. */
const keyOf = ({ item }: HomeEntry, bySeries: boolean) =>
  (bySeries && item.kind === 'episode' && item.series_id) || item.id

/** The entries with those of a further page that are not among them. */
export function mergeEntries(shown: readonly HomeEntry[], page: readonly HomeEntry[], bySeries = false): HomeEntry[] {
  const keys = new Set(shown.map((entry) => keyOf(entry, bySeries)))
  return [...shown, ...page.filter((entry) => !keys.has(keyOf(entry, bySeries)))]
}

const isFriends = ({ kind }: HomeRow) => kind === 'friends'

/** The rows with the friends row of a fresh answer; the same list when nothing in it has changed. */
export function mergeFriendsRow(shown: HomeRow[], fresh: readonly HomeRow[]): HomeRow[] {
  const old = shown.find(isFriends)
  const next = fresh.findIndex(isFriends)
  const row = fresh[next]
  if (!row) return old ? shown.filter((each) => each !== old) : shown
  if (old) return JSON.stringify(old) === JSON.stringify(row) ? shown : shown.map((each) => (each === old ? row : each))
  const before = shown.findIndex(({ id }) => id === fresh[next - 1]?.id)
  return [...shown.slice(0, before + 1), row, ...shown.slice(before + 1)]
}

/** The page of a title that the library cleanup will delete. */
export const leavingSoonPath = ({ kind, item_id: id }: Pick<LeavingSoonEntry, 'kind' | 'item_id'>) =>
  itemPath({ kind: kind === 'movie' ? 'film' : kind, id })

export const byDeleteAt = (entries: readonly LeavingSoonEntry[]): LeavingSoonEntry[] =>
  [...entries].sort((a, b) => Date.parse(a.delete_at) - Date.parse(b.delete_at))
