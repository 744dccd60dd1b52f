/*
 * Turns the states of cleanup actions and their steps into tones, and tells what a resumed action
 * still has to do.
 */
import { kitTones, type Tone } from '../parts/tones.ts'
import type { CleanupAction, CleanupActionState, CleanupStepState } from './records.ts'

/**
 * States that are not listed have no tone, and `pillTone` shows them as `plain`.
 */
const tones: Partial<Record<CleanupActionState | CleanupStepState, Tone>> = {
  done: 'ok',
  partial: 'warn',
  failed: 'bad',
}

export const actionStateTone = (state: CleanupActionState): Tone | undefined => tones[state]
export const stepStateTone = (state: CleanupStepState): Tone | undefined => tones[state]

export const pillTone = (tone: Tone | undefined) => (tone ? kitTones[tone] : 'plain')

/**
 * A dry run is never resumed, however it ended.
 */
export const canResume = ({ dry_run, state }: Pick<CleanupAction, 'dry_run' | 'state'>): boolean =>
  !dry_run && (state === 'partial' || state === 'failed')

/** What resuming an action would still reach: also titles that it never got to, which have no step yet. */
export function unfinishedTitles({ items, steps }: Pick<CleanupAction, 'items' | 'steps'>): string[] {
  const isOver = (item_id: string) => {
    const own = steps.filter((step) => step.item_id === item_id)
    // `every` is true for an empty list, so without the length check a title with no steps would
    // count as over. Steps `done` and `skipped` finish a title; `done` and `failed` do not.
    return own.length > 0 && own.every(({ state }) => state === 'done' || state === 'skipped')
  }
  return items.filter(({ item_id }) => !isOver(item_id)).map(({ title }) => title)
}
