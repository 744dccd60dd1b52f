/*
 * Maps the ids used by the cleanup to translation keys and turns them into text. The tables hold
 * keys rather than texts, so translation happens when a label is asked for and not when the module
 * loads. Ids of views and sorts come from their own lists, the others are written out here.
 */
import { translate } from '#core/i18n/i18n.svelte.ts'
import type { CleanupTitleKind } from '#library/records.ts'
import type {
  CleanupActionState,
  CleanupFlag,
  CleanupParamName,
  CleanupStepKind,
  CleanupStepState,
  CleanupTrigger,
} from './records.ts'
import { cleanupFlagLabels } from './tables.ts'
import { cleanupSorts, cleanupViews } from './views.ts'

/**
 * For example, the table `kind` with the id `movie` gives `admin.cleanup.kind.movie`. The cast
 * claims a key for each member of `Id`, so the compiler does not notice an id left out of a
 * handwritten list; a new member has to be added there by hand.
 */
const keysOf = <Id extends string>(table: string, ids: readonly Id[]) =>
  Object.fromEntries(ids.map((id) => [id, `admin.cleanup.${table}.${id}`])) as Record<Id, string>

export const cleanupViewLabels = keysOf(
  'view',
  cleanupViews.map(({ id }) => id),
)
export const cleanupSortLabels = keysOf('sort', cleanupSorts)
export const cleanupParamLabels = keysOf<CleanupParamName>('param', ['months', 'days', 'rating'])
export const cleanupKindLabels = keysOf<CleanupTitleKind>('kind', ['movie', 'series', 'album'])
export const triggerLabels = keysOf<CleanupTrigger>('trigger', ['admin', 'schedule'])
export const actionStateLabels = keysOf<CleanupActionState>('state', [
  'pending',
  'running',
  'done',
  'partial',
  'failed',
])
export const stepStateLabels = keysOf<CleanupStepState>('stepState', ['planned', 'done', 'failed', 'skipped'])
export const stepLabels = keysOf<CleanupStepKind>('step', [
  'resolve',
  'arr',
  'torrents',
  'request_service',
  'engine',
  'profile',
  'search',
])

/** A value that a newer server has added stands for itself. */
export const labelOf = <Id extends string>(labels: Record<Id, string>, id: Id): string => translate(labels[id] ?? id)

export const flagText = (flag: CleanupFlag): string => labelOf(cleanupFlagLabels, flag)

export const seasonsText = (seasons: number[]): string =>
  seasons.map((n) => translate('admin.cleanup.season', { n })).join(', ')

/** The three texts of a number stepper. */
export function stepperTexts(key: string) {
  // The translated name is inserted into the other two texts, so each button says which number it
  // changes.
  const name = translate(key)
  return {
    label: name,
    less: translate('admin.cleanup.less', { name }),
    more: translate('admin.cleanup.more', { name }),
  }
}
