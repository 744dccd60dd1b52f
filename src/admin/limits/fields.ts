/*
 * Describes the server's limits as tables: the range and unit of each field, and the refusals
 * whose wording can be changed. The lists of fields and kinds are taken from the keys of these
 * tables, so an entry added there reaches the form, the request body and the loops over them.
 * Ranges count in typed units, whereas the server's values count in bytes where a unit is set.
 */
import { GIB } from '../amounts.ts'
import type { LimitField, LimitMessageKind } from './records.ts'

/** As they are typed, that is in `limitUnits`. */
export const limitRanges: Record<LimitField, { min: number; max: number }> = {
  file_downloads_per_account: { min: 0, max: 10_000 },
  file_downloads_per_server: { min: 0, max: 10_000 },
  file_download_rate_mbps: { min: 0, max: 100_000 },
  streams_per_account: { min: 0, max: 10_000 },
  streams_per_server: { min: 0, max: 10_000 },
  transcode_slots: { min: 0, max: 1000 },
  devices_per_account: { min: 0, max: 10_000 },
  offline_preparations: { min: 1, max: 64 },
  rendvik_memory_mb: { min: 0, max: 4_194_304 },
  engine_memory_mb: { min: 0, max: 4_194_304 },
  offline_queued_per_account: { min: 0, max: 100_000 },
  offline_bytes_per_account: { min: 0, max: 1_048_576 },
}

/**
 * Keeps the order in which the ranges are written.
 */
export const limitFields = Object.keys(limitRanges) as LimitField[]

const limitUnits: Partial<Record<LimitField, number>> = { offline_bytes_per_account: GIB }

/**
 * Divide a server's value by it, and multiply a typed one.
 */
export const unitOf = (field: LimitField): number => limitUnits[field] ?? 1

/** The limit behind each refusal, and its built-in text in the `server` namespace. */
export const refusalKinds: Record<LimitMessageKind, { field: LimitField; key: string }> = {
  streams_per_account: { field: 'streams_per_account', key: 'error.server_busy.streams_per_account' },
  streams_per_server: { field: 'streams_per_server', key: 'error.server_busy.streams_per_server' },
  transcodes: { field: 'transcode_slots', key: 'error.server_busy' },
  devices_per_account: { field: 'devices_per_account', key: 'error.device_limit' },
}

export const messageKinds = Object.keys(refusalKinds) as LimitMessageKind[]
export const refusalLangs = ['en', 'ru'] as const
export const LONGEST_REFUSAL = 300

/**
 * The path of a value within the request body, such as `/values/transcode_slots`.
 */
export const valuePointer = (field: LimitField): string => `/values/${field}`
export const messagePointer = (kind: LimitMessageKind, lang: string): string => `/messages/${kind}/${lang}`
