import type { CardStatus } from '#core/cards/status.ts'
import { formatters } from '#core/ui/formatters.ts'
import { isRequestActive, liveRequestFromItem } from './live-request.ts'
import type { ItemRequest } from './records.ts'
import { requestStatusShort, requestStatusText } from './request-status.ts'

/** Of a title of the catalogue, or with `pending` of a requested one among the library's, which says more. */
export function catalogueCardStatus(
  record: { request?: ItemRequest; in_library?: unknown },
  pending = false,
): CardStatus {
  const request = liveRequestFromItem(record.request)
  if (record.in_library && !(request && isRequestActive(request.state))) return { kind: 'available', label: true }
  if (!request) return { kind: 'none' }
  const text = pending ? requestStatusText(request, formatters().relative) : requestStatusShort(request)
  return { kind: 'requested', state: request.state, text }
}
