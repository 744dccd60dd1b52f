import type { PlanRendition, PlaybackPlan } from '../records.ts'
import type { MediaLevel } from './media.ts'
import { isOriginal, ladderOf } from './plan.ts'

/** What the viewer can ask for: the file as it is, the server's choice, or a height in pixels. */
export type Quality = 'original' | 'auto' | number

export interface QualityOption {
  choice: Quality
  /** `original`, `auto`, or the label of the height, such as `720p`. */
  quality: string
  height?: number
  /** Choosing the original keeps its picture, but not its sound. */
  audioConverted?: boolean
}

/** With one of these the device could not show the original picture. */
const ORIGINAL_RULED_OUT = ['video_codec', 'video_range', 'resolution', 'image_subtitles'].map(
  (cause) => `playback.cause.${cause}`,
)

function labelOf(plan: PlaybackPlan, height: number, width: number | undefined): string {
  const rungs = (plan.ladder ?? plan.renditions ?? []).filter((rung) => rung.height === height)
  const rung: PlanRendition | undefined =
    rungs.find((candidate) => candidate.width === width) ??
    rungs[0] ??
    (plan.rendition?.height === height ? plan.rendition : undefined)
  if (rung?.resolution_class) return rung.resolution_class
  return rung && /^\d+p$/.test(rung.quality) ? rung.quality : `${height}p`
}

/** The qualities offered for a plan; `forced` when it converts only because the viewer chose a quality. */
export function qualityOptions(plan: PlaybackPlan, levels: MediaLevel[], forced: boolean): QualityOption[] {
  const sizes = new Map<number, number | undefined>()
  for (const { height, width } of plan.mode === 'hls_rendvik' ? levels : ladderOf(plan)) {
    if (height > 0) sizes.set(height, width)
  }
  const heights = [...sizes]
    .sort(([a], [b]) => b - a)
    .map(([height, width]) => ({ choice: height, quality: labelOf(plan, height, width), height }))

  const original: QualityOption = { choice: 'original', quality: 'original' }
  if (plan.original_audio_converted) original.audioConverted = true
  if (plan.mode === 'direct') return heights.length > 0 ? [original, ...heights] : []

  const possible = !plan.causes.some((cause) => ORIGINAL_RULED_OUT.includes(cause.message_key))
  const offered = possible && (plan.original_audio_converted || forced)
  return [...(offered ? [original] : []), { choice: 'auto', quality: 'auto' }, ...heights]
}

/** What a choice of quality asks for: nothing, a change within the stream, or a new plan. */
export function qualityChange(
  plan: PlaybackPlan,
  choice: Quality,
  forced: boolean,
): { forced: boolean; replan: boolean } | undefined {
  if (isOriginal(plan)) {
    const same = choice === 'original' || (choice === 'auto' && plan.mode === 'direct')
    return same ? undefined : { forced: true, replan: true }
  }
  if (choice === 'original') {
    return forced || plan.original_audio_converted ? { forced: false, replan: true } : undefined
  }
  const here = plan.mode === 'hls_rendvik' || choice === 'auto' || choice === plan.rendition?.height
  return { forced, replan: !here }
}
