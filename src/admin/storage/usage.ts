/*
 * Turns storage records into what a view can show: message keys, tones and a forecast of when a
 * location fills up. The lookup tables are typed by the unions in the records, so a new kind or
 * status does not compile until it has an entry here. The forecast is computed from its arguments
 * alone, with the current time passed in.
 */
import { type Tone, toneFrom } from '../parts/tones.ts'
import type { LargeTitle, StorageStatus, UsageLocation } from './records.ts'

export const meterTone = toneFrom(85, 95)

export const storageKindKeys: Record<UsageLocation['kind'], string> = {
  transcode_cache: 'admin.kind.transcode_cache',
  offline: 'admin.kind.offline',
  image_cache: 'admin.kind.image_cache',
  database: 'admin.kind.database',
  backups: 'admin.kind.backups',
  download_client: 'admin.kind.download_client',
}

export const titleKindKeys: Record<LargeTitle['kind'], string> = {
  movie: 'admin.big.kind.movie',
  series: 'admin.big.kind.series',
  album: 'admin.big.kind.album',
}

const statuses: Record<StorageStatus, { label: string; tone: Tone }> = {
  ok: { label: 'admin.settings.status.ok', tone: 'ok' },
  near_cap: { label: 'admin.settings.status.near_cap', tone: 'warn' },
  low_space: { label: 'admin.settings.status.low_space', tone: 'warn' },
  over_cap: { label: 'admin.settings.status.over_cap', tone: 'bad' },
  unavailable: { label: 'admin.settings.status.unavailable', tone: 'bad' },
}

/** What a newer server made up stands for itself, as a problem. */
export const statusView = (status: StorageStatus) => statuses[status] ?? { label: status, tone: 'bad' }

export type FillForecast = { kind: 'none' | 'flat' } | { kind: 'full'; weeks: number; tone: Tone }

const WEEK_MS = 7 * 86_400_000
const ENOUGH_SAMPLES = 3

/**
 * Too few samples win over everything else, even a known full date. After that, no growth or no
 * date means 'flat'. With now at 0 and a full date 15 days on, 15 / 7 rounds up to 3 weeks, which
 * is 'warn'.
 */
export function fillForecast(
  { growth, forecast }: Pick<UsageLocation, 'growth' | 'forecast'>,
  now: number,
): FillForecast {
  if (growth.length < ENOUGH_SAMPLES || !forecast) return { kind: 'none' }
  if (forecast.growth_bytes_per_day <= 0 || !forecast.full_at) return { kind: 'flat' }
  const weeks = Math.max(1, Math.ceil((Date.parse(forecast.full_at) - now) / WEEK_MS))
  return { kind: 'full', weeks, tone: weeks <= 2 ? 'bad' : weeks <= 4 ? 'warn' : 'ok' }
}
