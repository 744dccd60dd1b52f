import { kitTones, type Tone } from '../parts/tones.ts'
import type { CleanupAction, CleanupActionState, CleanupStepState } from './records.ts'

const tones: Partial<Record<CleanupActionState | CleanupStepState, Tone>> = {
  done: 'ok',
  partial: 'warn',
  failed: 'bad',
}

export const actionStateTone = (state: CleanupActionState): Tone | undefined => tones[state]
export const stepStateTone = (state: CleanupStepState): Tone | undefined => tones[state]

export const pillTone = (tone: Tone | undefined) => (tone ? kitTones[tone] : 'plain')

export const canResume = ({ dry_run, state }: Pick<CleanupAction, 'dry_run' | 'state'>): boolean =>
  !dry_run && (state === 'partial' || state === 'failed')

/** What resuming an action would still reach. */
export const unfinishedTitles = ({ items, steps }: Pick<CleanupAction, 'items' | 'steps'>): string[] =>
  items
    .filter(({ item_id }) =>
      steps.some((step) => step.item_id === item_id && !['done', 'skipped'].includes(step.state)),
    )
    .map(({ title }) => title)
