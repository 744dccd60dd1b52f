/*
 * Maps tones and integration features to message keys and answers two small questions about lists
 * of services. Both records are typed over their whole union, so a new tone or feature fails to
 * compile until it has a key here.
 */
import type { Tone } from '../parts/tones.ts'
import type { IntegrationFeature, IntegrationHealth, ServiceId } from '../services/records.ts'
import { noneAllowedServices } from '../services/tables.ts'

export const toneLabelKeys: Record<Tone, string> = {
  ok: 'admin.pill.ok',
  warn: 'admin.pill.warn',
  bad: 'admin.pill.bad',
}

export const featureLabelKeys: Record<IntegrationFeature, string> = {
  'adaptive-hls': 'admin.feature.adaptive_hls',
  'engine-hls': 'admin.feature.engine_hls',
  'import-exclusions': 'admin.feature.import_exclusions',
  'indexer-sync': 'admin.feature.indexer_sync',
  'items-api': 'admin.feature.items_api',
  'movie-api': 'admin.feature.movie_api',
  'music-api': 'admin.feature.music_api',
  'playback-info': 'admin.feature.playback_info',
  'queue-status': 'admin.feature.queue_status',
  'remove-with-data': 'admin.feature.remove_with_data',
  'requests-api': 'admin.feature.requests_api',
  'series-api': 'admin.feature.series_api',
  'shared-sessions': 'admin.feature.shared_sessions',
  'subtitle-extraction': 'admin.feature.subtitle_extraction',
  'torrent-api': 'admin.feature.torrent_api',
  'user-permissions': 'admin.feature.user_permissions',
  trickplay: 'admin.feature.trickplay',
}

/**
 * Starts from zeros, so a tone that no row has is still present: two `ok` rows and one `bad` give
 * `{ ok: 2, warn: 0, bad: 1 }`.
 */
export function toneCounts(rows: readonly { tone: Tone }[]): Record<Tone, number> {
  const counts = { ok: 0, warn: 0, bad: 0 }
  for (const { tone } of rows) counts[tone]++
  return counts
}

/**
 * The result follows the order of `noneAllowedServices`; the order of `items` and repeated entries
 * in it make no difference.
 */
export const unconnectedOptional = (items: readonly Pick<IntegrationHealth, 'service'>[]): ServiceId[] =>
  noneAllowedServices.filter((service) => !items.some((item) => item.service === service))
