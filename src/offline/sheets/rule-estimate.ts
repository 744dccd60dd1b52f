import { bytesPerSecond } from '#core/platform/storage/rates.ts'
import type { SeasonEpisodes } from '#library/api/seasons.ts'
import { offeredPresets } from '../presets.ts'
import type { OfflinePresets } from '../records.ts'

const USUAL_EPISODE_S = 2700

export interface RuleEpisode {
  id: string
  season: number | undefined
  runtimeS: number
  watched: boolean
}

/** Without the specials. */
export const ruleEpisodes = (seasons: readonly SeasonEpisodes[]): RuleEpisode[] =>
  seasons
    .filter(({ card }) => card.season_number !== 0)
    .flatMap(({ card, episodes }) =>
      episodes.map(({ id, runtime_s, watch }) => ({
        id,
        season: card.season_number,
        watched: watch?.watched === true,
        runtimeS: runtime_s || USUAL_EPISODE_S,
      })),
    )

export function upcomingEpisodes(episodes: readonly RuleEpisode[], nextId: string | undefined): readonly RuleEpisode[] {
  // A series that nobody has begun has no next episode yet.
  if (!nextId && !episodes.some(({ watched }) => watched)) return episodes
  const next = episodes.findIndex(({ id }) => id === nextId)
  return next < 0 ? [] : episodes.slice(next)
}

/** Bytes per second; a file that is kept as it is goes by the size that was offered. 0 when nobody knows. */
function rateOf(preset: string, offer: OfflinePresets): number {
  const size = offeredPresets(offer).find((each) => each.preset.id === preset)?.size_bytes ?? 0
  return bytesPerSecond(preset) ?? (offer.duration_s > 0 ? size / offer.duration_s : 0)
}

function keptEpisodes(upcoming: readonly RuleEpisode[], keep: string): readonly RuleEpisode[] {
  if (keep === 'all') return upcoming
  if (keep === 'season') return upcoming.filter(({ season }) => season === upcoming[0]?.season)
  return upcoming.slice(0, Number(keep))
}

/** What a rule would hold on the device; nothing when the size of its preset cannot be told. */
export function ruleEstimate(
  upcoming: readonly RuleEpisode[],
  keep: string,
  preset: string,
  offer: OfflinePresets,
): { count: number; bytes: number } | undefined {
  const rate = rateOf(preset, offer)
  if (rate <= 0) return
  const kept = keptEpisodes(upcoming, keep)
  return { count: kept.length, bytes: Math.round(rate * kept.reduce((sum, { runtimeS }) => sum + runtimeS, 0)) }
}
