/*
 * Loads the rows for the home of one type and brings both kinds of answer into one shape. Music
 * has a call of its own, counts as available and has no `because` rows; films and series share a
 * call that takes the kind.
 */
import { discoverApi } from '../api.ts'
import type { CatalogueRow } from '../records.ts'
import { albumEntries, type CatalogueEntry, catalogueEntries } from './entries.ts'
import { type DiscoverType, kindOf } from './query.ts'

/** What the home of one type shows; no row is empty. */
export interface Home {
  available: boolean
  rows: CatalogueRow<CatalogueEntry>[]
  /** Each with the name of the title that was watched. */
  because: (CatalogueRow<CatalogueEntry> & { name: string })[]
}

const filled = ({ items }: CatalogueRow<unknown>) => items.length > 0

export async function loadHome(type: DiscoverType): Promise<Home> {
  if (type === 'music') {
    const { rows } = await discoverApi().music()
    return {
      available: true,
      rows: rows.filter(filled).map(({ id, items }) => ({ id, items: albumEntries(items) })),
      because: [],
    }
  }
  const kind = kindOf(type)
  // Only an explicit `false` makes the home unavailable. The `because` rows are checked for
  // emptiness after cards of the other kind are taken out, as that can leave a row with nothing.
  const { available, rows, because = [] } = await discoverApi().home(kind)
  return {
    available: available !== false,
    rows: rows.filter(filled).map(({ id, items }) => ({ id, items: catalogueEntries(items) })),
    because: because
      .map(({ seed, items }) => ({
        id: `because:${seed.item_id}`,
        name: seed.name,
        items: catalogueEntries(items.filter((card) => card.kind === kind)),
      }))
      .filter(filled),
  }
}
