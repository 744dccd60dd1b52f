import type { SubtitleCue } from '#core/media/cues.ts'
import { type ResolvedSubtitleStyle, type SubtitleSlot, subtitleEdge, subtitleStyleProps } from '../subtitle-style.ts'

/** The lines of one subtitle as they lie over the picture. */
export interface CaptionBlock {
  slot: SubtitleSlot
  lines: string[]
  props: Record<string, string>
  /** Distance from the edge of its group, of the picture's height. */
  offsetPct: number
}

/** Sorts the lines of both subtitles to the edge where they show, in the order from top to bottom. */
export function layOutCaptions(
  cues: Record<SubtitleSlot, SubtitleCue[]>,
  style: ResolvedSubtitleStyle,
  dual: boolean,
): Record<'top' | 'bottom', CaptionBlock[]> {
  // Two subtitles below each other read as one text, so they share everything but the colour.
  const stacked = dual && style.secondary.position !== 'top'
  const { font, size_pct, outline } = style.primary
  const groups: Record<'top' | 'bottom', CaptionBlock[]> = { top: [], bottom: [] }
  for (const slot of ['primary', 'secondary'] as const) {
    const lines = cues[slot].flatMap((cue) => cue.lines)
    if (lines.length === 0) continue
    const track = stacked && slot === 'secondary' ? { ...style.secondary, font, size_pct, outline } : style[slot]
    const own = subtitleEdge(track)
    const block = {
      slot,
      lines,
      props: subtitleStyleProps(track),
      offsetPct: stacked && (slot === 'secondary' || own.edge === 'top') ? 0 : own.offsetPct,
    }
    if (stacked || own.edge === 'bottom') groups.bottom.unshift(block)
    else groups.top.push(block)
  }
  return groups
}
