import { GIB } from '#admin/amounts.ts'
import { refusalKinds } from '#admin/limits/fields.ts'
import type { LimitMessageKind, LimitsBody, ServerLimits } from '#admin/limits/records.ts'
import { refuse } from './handlers.ts'

export function configuredLimits(): ServerLimits {
  const defaults = {
    file_downloads_per_account: 4,
    file_downloads_per_server: 12,
    file_download_rate_mbps: 200,
    streams_per_account: 6,
    streams_per_server: 24,
    transcode_slots: 0,
    devices_per_account: 10,
    offline_preparations: 2,
    rendvik_memory_mb: 4096,
    engine_memory_mb: 2048,
    offline_queued_per_account: 20,
    offline_bytes_per_account: 100 * GIB,
  } satisfies LimitsBody['values']
  return { values: { ...defaults }, messages: {}, defaults, saved: false, transcode_slots_derived: 12 }
}

/** Refuses one more when `inUse` has reached the limit, in the administrator's words where there are any. */
export function insistBelow(limits: ServerLimits, kind: LimitMessageKind, inUse: number): void {
  const { field, key } = refusalKinds[kind]
  // 0 is no limit, except that the server always knows how much it can convert.
  const limit = limits.values[field] || (kind === 'transcodes' ? limits.transcode_slots_derived : 0)
  if (limit === 0 || inUse < limit) return
  const { en, ru } = limits.messages[kind] ?? {}
  throw refuse(kind === 'devices_per_account' ? 409 : 503, key.replace('error.', ''), {
    params: { limit, ...(en && { message_en: en }), ...(ru && { message_ru: ru }) },
  })
}
