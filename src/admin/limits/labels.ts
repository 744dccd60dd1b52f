/*
 * Maps limits to the translation keys of their labels and hints, and lays out which fields stand
 * together on the limits tab. The hint table does double duty: its keys define which fields may
 * stand in a stepper group, while the two memory fields have labels but no hints and are listed on
 * their own.
 */
import type { LimitField } from './records.ts'

/**
 * Complete by its type: a new limit does not compile until it has a label.
 */
export const limitLabelKeys: Record<LimitField, string> = {
  file_downloads_per_account: 'admin.limits.field.file_downloads_per_account',
  file_downloads_per_server: 'admin.limits.field.file_downloads_per_server',
  file_download_rate_mbps: 'admin.limits.field.file_download_rate_mbps',
  streams_per_account: 'admin.limits.field.streams_per_account',
  streams_per_server: 'admin.limits.field.streams_per_server',
  transcode_slots: 'admin.limits.field.transcode_slots',
  devices_per_account: 'admin.limits.field.devices_per_account',
  offline_preparations: 'admin.limits.field.offline_preparations',
  offline_queued_per_account: 'admin.limits.field.offline_queued_per_account',
  offline_bytes_per_account: 'admin.limits.field.offline_bytes_per_account',
  rendvik_memory_mb: 'admin.limits.field.rendvik_memory_mb',
  engine_memory_mb: 'admin.limits.field.engine_memory_mb',
}

/**
 * Left without a type annotation so that `keyof typeof` below sees exactly these keys. With
 * `Record<LimitField, string>` the memory fields would be let into the groups too.
 */
export const limitHintKeys = {
  file_downloads_per_account: 'admin.limits.hint.file_downloads_per_account',
  file_downloads_per_server: 'admin.limits.hint.file_downloads_per_server',
  file_download_rate_mbps: 'admin.limits.hint.file_download_rate_mbps',
  streams_per_account: 'admin.limits.hint.streams_per_account',
  streams_per_server: 'admin.limits.hint.streams_per_server',
  transcode_slots: 'admin.limits.hint.transcode_slots',
  devices_per_account: 'admin.limits.hint.devices_per_account',
  offline_preparations: 'admin.limits.hint.offline_preparations',
  offline_queued_per_account: 'admin.limits.hint.offline_queued_per_account',
  offline_bytes_per_account: 'admin.limits.hint.offline_bytes_per_account',
}

/**
 * Has the same languages as `refusalLangs`; one that is added there needs a label here.
 */
export const langLabelKeys = { en: 'admin.limits.lang.en', ru: 'admin.limits.lang.ru' }

/**
 * A field without a hint is a type error in a group. The reverse is not checked: a field with a
 * hint that no group names is simply missing from the groups.
 */
type StepperField = keyof typeof limitHintKeys

/** Panels of the same height stand together; `width` is the least that each needs, in rem. */
export const stepperGroups: { width: number; fields: StepperField[] }[] = [
  { width: 17, fields: ['file_downloads_per_account', 'file_downloads_per_server', 'file_download_rate_mbps'] },
  { width: 26, fields: ['streams_per_account', 'streams_per_server', 'transcode_slots', 'devices_per_account'] },
  { width: 17, fields: ['offline_preparations', 'offline_queued_per_account', 'offline_bytes_per_account'] },
]

export const memoryFields: LimitField[] = ['rendvik_memory_mb', 'engine_memory_mb']
