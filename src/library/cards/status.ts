import { isRequestActive, type LiveRequest, liveRequestFromItem } from '#discover/live-request.ts'
import type { ItemRequest } from '#discover/records.ts'
import type { MenuSubject } from '../actions/subject.ts'
import { type WatchedBadge, watchedBadge } from '../actions/watched.ts'

/** What a card says about its title. */
export type CardStatus =
  /** With `label` the card says that the library has it. */
  | { kind: 'available'; label?: true }
  | { kind: 'requested'; request: LiveRequest }
  | { kind: 'watched'; badge: WatchedBadge; episode: boolean }
  | { kind: 'progress'; fraction: number }
  | { kind: 'none' }

/** Of a title of the catalogue, or of a requested one among the library's. */
export function catalogueCardStatus(record: { request?: ItemRequest; in_library?: unknown }): CardStatus {
  const request = liveRequestFromItem(record.request)
  if (record.in_library && !(request && isRequestActive(request.state))) return { kind: 'available', label: true }
  return request ? { kind: 'requested', request } : { kind: 'none' }
}

export function libraryCardStatus(subject: MenuSubject): CardStatus {
  const badge = watchedBadge(subject)
  if (badge) return { kind: 'watched', badge, episode: subject.kind === 'episode' }
  const { position_s = 0, duration_s = 0, watched } = subject.watch ?? {}
  if (position_s > 0 && duration_s > 0 && !watched) {
    return { kind: 'progress', fraction: Math.min(1, position_s / duration_s) }
  }
  return { kind: 'available' }
}
