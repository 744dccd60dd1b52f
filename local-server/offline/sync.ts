import type { OfflineSyncRequest, OfflineSyncResponse } from '#offline/records.ts'
import type { Household } from '../household.ts'
import type { Library } from '../library/library.ts'
import { mark, progress } from '../library/viewers.ts'
import type { Shelf } from './downloads.ts'

/** Takes what was watched without a network: each operation once, and never over something newer. */
export function createSync({ now }: Household, library: Library) {
  const applied = new Set<string>()
  /** When a title was marked unwatched, by `<profile>/<item>`; the viewer keeps nothing of it. */
  const unwatchedAt = new Map<string, number>()

  function apply(shelf: Shelf, op: OfflineSyncRequest['ops'][number], at: number): void {
    const viewer = library.viewer(shelf)
    const entry = library.find(op.item_id)
    const key = `${shelf.profile.id}/${op.item_id}`
    if (!entry || at < Math.max(viewer.seen.get(op.item_id)?.at ?? 0, unwatchedAt.get(key) ?? 0)) return
    if (op.kind === 'unwatched') unwatchedAt.set(key, at)
    if (op.kind !== 'progress') mark(viewer, library.leavesOf(entry), op.kind === 'watched', at)
    else {
      const { position_s = 0, duration_s = entry.item.runtime_s ?? 0 } = op
      // On a copy of the viewer: what was watched earlier does not play now.
      progress({ ...viewer }, entry, { position_s, duration_s, device: shelf.device.name, at, private: false })
    }
  }

  return (shelf: Shelf, { sent_at, ops, inventory = [] }: OfflineSyncRequest): OfflineSyncResponse => {
    const clockAhead = now() - Date.parse(sent_at)
    for (const op of ops) {
      if (!applied.has(op.id)) apply(shelf, op, Date.parse(op.at) + clockAhead)
      applied.add(op.id)
    }
    const { seen } = library.viewer(shelf)
    return {
      results: ops.map(({ id, item_id }) => {
        const { watched = false, position_s = 0 } = seen.get(item_id) ?? {}
        return { id, ...(library.find(item_id) && { state: { item_id, watched, position_s } }) }
      }),
      removed: inventory.filter((id) => shelf.removed.has(id)),
    }
  }
}
