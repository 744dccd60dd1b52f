import { hasMessage } from '#core/i18n/i18n.svelte.ts'
import type { HomeLayoutRow } from '../records.ts'

const kinds = [
  'continue',
  'new_films',
  'new_series',
  'new_music',
  'friends',
  'recommended',
  'watchlist',
  'because',
  'offline',
]

export const homeRowLabels: ReadonlyMap<string, string> = new Map(kinds.map((kind) => [kind, `home.row.${kind}`]))

type Named = Pick<HomeLayoutRow, 'kind' | 'title_key'>

export const rowLabelKey = ({ kind, title_key }: Named): string | undefined => homeRowLabels.get(kind) ?? title_key

/** A row of a newer server without a name in this client's texts stays away. */
export const isShownRow = (row: Named): boolean => hasMessage(rowLabelKey(row))
