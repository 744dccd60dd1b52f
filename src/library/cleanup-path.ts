import { itemPath } from '#core/ui/text.ts'
import type { LeavingSoonEntry } from './records.ts'

/** The page of a title as the library cleanup names it. */
export const cleanupTitlePath = ({ kind, item_id: id }: Pick<LeavingSoonEntry, 'kind' | 'item_id'>) =>
  itemPath({ kind: kind === 'movie' ? 'film' : kind, id })
