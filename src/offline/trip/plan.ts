import { bytesPerSecond, estimateBytes } from '#core/platform/storage/rates.ts'
import { offeredPresets } from '../presets.ts'
import type { OfflinePresets } from '../records.ts'
import type { TripCandidate } from './candidates.ts'

export interface TripPick {
  candidate: TripCandidate
  preset: string
  bytes: number
  /** A smaller quality than the chosen one, to fit. */
  stepped: boolean
}

export interface TripPlan {
  picks: TripPick[]
  coveredS: number
  bytes: number
  warnings: ('empty' | 'content' | 'space')[]
}

export interface TripOffers {
  presets: string[]
  preferred: string
}

export interface TripWishes {
  hours: number
  budget: number
  candidates: readonly TripCandidate[]
  /** How many episodes of a series to take at most. */
  limitOf: (seriesId: string) => number
  video: TripOffers
  audio: TripOffers
  leftOut: ReadonlySet<string>
}

const USUAL_RUNTIME_S = { film: 6000, episode: 2700, album: 2700 }

/** Only presets whose size can be estimated. */
export const tripOffers = (answer: OfflinePresets | undefined): TripOffers => ({
  presets: offeredPresets(answer)
    .map(({ preset }) => preset.id)
    .filter(bytesPerSecond),
  preferred: answer?.default_preset ?? '',
})

const rateOf = (preset: string) => bytesPerSecond(preset) ?? Number.POSITIVE_INFINITY

export const bestFirst = (presets: readonly string[]): string[] => [...presets].sort((a, b) => rateOf(b) - rateOf(a))

/** The qualities to try, from the preferred one down. */
export function presetLadder({ presets, preferred }: TripOffers): string[] {
  const all = bestFirst(presets)
  const within = all.filter((preset) => rateOf(preset) <= rateOf(preferred))
  // Another preset of the same bit rate must not take the chosen one's place.
  within.sort((a, b) => Number(b === preferred) - Number(a === preferred))
  return within.length > 0 ? within : all
}

/** The series take turns, from where the first of them stands: a short trip then has a little of each. */
export function interleaveSeries(candidates: readonly TripCandidate[]): TripCandidate[] {
  const series = new Map<string, TripCandidate[]>()
  for (const each of candidates) {
    if (each.seriesId) series.set(each.seriesId, [...(series.get(each.seriesId) ?? []), each])
  }
  const turns = [...series.values()]
    .flatMap((episodes) => [...episodes.entries()])
    .sort(([a], [b]) => a - b)
    .map(([, episode]) => episode)
  const first = candidates.find(({ seriesId }) => seriesId)
  return candidates.flatMap((each) => (each === first ? turns : each.seriesId ? [] : [each]))
}

/** What a series' rule makes of its number of episodes. */
export const ruleLimit = (keep = '3'): number => (keep === 'season' || keep === 'all' ? 10 : Number(keep))

export function planTrip({ hours, budget, candidates, limitOf, video, audio, leftOut }: TripWishes): TripPlan {
  const targetS = Math.max(0, hours) * 3600
  const ladders = { video: presetLadder(video), audio: presetLadder(audio) }
  const plan: TripPlan = { picks: [], coveredS: 0, bytes: 0, warnings: [] }
  const considered = new Set<string>()
  const isFull = (seriesId: string) =>
    plan.picks.filter(({ candidate }) => candidate.seriesId === seriesId).length >= limitOf(seriesId)

  for (const candidate of interleaveSeries(candidates)) {
    if (plan.coveredS >= targetS) break
    const { id, kind, seriesId, watchS } = candidate
    if (leftOut.has(id) || considered.has(id) || (seriesId && isFull(seriesId))) continue
    considered.add(id)
    const runtimeS = candidate.runtimeS || USUAL_RUNTIME_S[kind]
    const pick = ladders[kind === 'album' ? 'audio' : 'video']
      .map((preset, step) => ({ preset, bytes: estimateBytes(preset, runtimeS) ?? Infinity, stepped: step > 0 }))
      .find(({ bytes }) => plan.bytes + bytes <= budget)
    if (!pick) continue
    plan.picks.push({ candidate, ...pick })
    plan.bytes += pick.bytes
    plan.coveredS += watchS ?? runtimeS
  }

  if (considered.size === 0) plan.warnings.push('empty')
  else if (plan.coveredS < targetS) plan.warnings.push(plan.picks.length < considered.size ? 'space' : 'content')
  return plan
}
