/*
 * Turns job records into what the jobs tab shows, and its filter into a query, by means of tables
 * and pure functions without state. JobsBoard builds the query for each page with `jobsQuery`, so
 * that first and further pages share one size. For an allowance, `usagePct` comes first and its
 * result goes to `usageTone`, which also takes the undefined of an account without a limit.
 */
import type { Message } from '#core/api/errors.ts'
import { usedPercent } from '../amounts.ts'
import { type Tone, toneFrom } from '../parts/tones.ts'
import type { AdminJob, AdminJobKind, AdminJobState, JobsQuery } from './records.ts'

/** In the order of the filter, as the states are. */
export const jobKindKeys: Record<AdminJobKind, string> = {
  prepare: 'admin.jobs.kind.prepare',
  markers: 'admin.jobs.kind.markers',
  cleanup: 'admin.jobs.kind.cleanup',
}

/**
 * The Record type asks for a key for each state, so a new state does not compile until it has one
 * here.
 */
export const jobStateKeys: Record<AdminJobState, string> = {
  queued: 'admin.jobs.state.queued',
  running: 'admin.jobs.state.running',
  paused: 'admin.jobs.state.paused',
  done: 'admin.jobs.state.done',
  failed: 'admin.jobs.state.failed',
  cancelled: 'admin.jobs.state.cancelled',
}

/**
 * Keyed by plain strings, as `preset` is in the record, so the compiler does not notice a preset
 * that is not listed.
 */
export const jobPresetKeys: Record<string, string> = {
  data_saver: 'admin.jobs.preset.data_saver',
  phone: 'admin.jobs.preset.phone',
  tablet: 'admin.jobs.preset.tablet',
  compact_hd: 'admin.jobs.preset.compact_hd',
  tv_4k: 'admin.jobs.preset.tv_4k',
  original: 'admin.jobs.preset.original',
  av1: 'admin.jobs.preset.av1',
  audio_original: 'admin.jobs.preset.audio_original',
  audio_high: 'admin.jobs.preset.audio_high',
  audio_standard: 'admin.jobs.preset.audio_standard',
  audio_standard_opus: 'admin.jobs.preset.audio_standard_opus',
  audio_saver: 'admin.jobs.preset.audio_saver',
  custom: 'admin.jobs.preset.custom',
}

/**
 * What is undefined stays out of the address: the first page without a filter is
 * `/admin/jobs?limit=50`.
 */
export const jobsQuery = (kind?: AdminJobKind, state?: AdminJobState, cursor?: string): JobsQuery => ({
  kind,
  state,
  cursor,
  limit: 50,
})

export const isActiveJob = ({ state }: Pick<AdminJob, 'state'>): boolean =>
  state === 'queued' || state === 'running' || state === 'paused'

/**
 * Queued, running and cancelled are left out and so get no tone.
 */
const stateTones: Partial<Record<AdminJobState, Tone>> = { failed: 'bad', paused: 'warn', done: 'ok' }

export const jobTone = (state: AdminJobState): Tone | undefined => stateTones[state]

export const jobProgressPct = ({ progress }: Pick<AdminJob, 'progress'>): number => Math.round(usedPercent(progress, 1))

/** The two reasons that the server writes itself have translations; any other stays as it came. */
export function jobErrorText(raw: string | undefined): Message | string | undefined {
  const text = raw?.trim()
  if (!text) return
  // Anchored at both ends, so a longer sentence with the same beginning is not taken for it.
  if (/^canceled by an administrator$/i.test(text)) return { key: 'admin.jobs.reason.cancelled' }
  // Open at the end, because details such as a time may follow.
  if (/^interrupted: the server stopped/i.test(text)) return { key: 'admin.jobs.reason.interrupted' }
  return text
}

/**
 * A limit of 0 means none, so there is no share to work out and nothing is divided by 0.
 */
export const usagePct = (value: number, limit = 0): number | undefined =>
  limit > 0 ? usedPercent(value, limit) : undefined

/**
 * 84 is ok, 85 warns and 100 is bad.
 */
export const usageTone = toneFrom(85, 100)
