import type { HomeEntry, HomeRow, LeavingSoonEntry } from '../records.ts'

/** What makes two entries the same; the continue row shows one episode of a series. */
const keyOf = ({ item }: HomeEntry, bySeries: boolean) =>
  (bySeries && item.kind === 'episode' && item.series_id) || item.id

/** The entries with those of a further page that are not among them. */
export function mergeEntries(shown: readonly HomeEntry[], page: readonly HomeEntry[], bySeries = false): HomeEntry[] {
  const keys = new Set(shown.map((entry) => keyOf(entry, bySeries)))
  return [...shown, ...page.filter((entry) => !keys.has(keyOf(entry, bySeries)))]
}

/** Tells the cards of a row apart: two friends may watch the same film. */
export const cardKey = ({ item, friend }: HomeEntry): string => `${item.id}:${friend?.profile_id ?? ''}`

export const distinctCards = (entries: readonly HomeEntry[]): HomeEntry[] => [
  ...new Map(entries.map((entry) => [cardKey(entry), entry])).values(),
]

/** The rows with the friends row of a fresh answer; the same list when nothing in it has changed. */
export const mergeFriendsRow = (shown: HomeRow[], fresh: readonly HomeRow[]): HomeRow[] =>
  mergeRow(shown, fresh, 'friends')

/** Like `mergeFriendsRow`, for what the viewer goes on with, perhaps on another device. */
export const mergeContinueRow = (shown: HomeRow[], fresh: readonly HomeRow[]): HomeRow[] =>
  mergeRow(shown, fresh, 'continue')

function mergeRow(shown: HomeRow[], fresh: readonly HomeRow[], wanted: string): HomeRow[] {
  const isWanted = ({ kind }: HomeRow) => kind === wanted
  const old = shown.find(isWanted)
  const next = fresh.findIndex(isWanted)
  const row = fresh[next]
  if (!row) return old ? shown.filter((each) => each !== old) : shown
  if (old) return JSON.stringify(old) === JSON.stringify(row) ? shown : shown.map((each) => (each === old ? row : each))
  const before = shown.findIndex(({ id }) => id === fresh[next - 1]?.id)
  return [...shown.slice(0, before + 1), row, ...shown.slice(before + 1)]
}

export const byDeleteAt = (entries: readonly LeavingSoonEntry[]): LeavingSoonEntry[] =>
  [...entries].sort((a, b) => Date.parse(a.delete_at) - Date.parse(b.delete_at))
