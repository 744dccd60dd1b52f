import { itemPath } from '#core/ui/text.ts'
import type { BrowseAxis, CatalogueCard, CatalogueKind } from './records.ts'

/** In-app paths of the catalogue's pages. */

export const discoverTitleHref = (ref: string): string => `/discover/title/${encodeURIComponent(ref)}`

/** `query` is empty or starts with `?`. */
export const discoverAllHref = (category: string, query = ''): string => `/discover/all/${category}${query}`

export const personHref = (ref: string): string => `/discover/person/${encodeURIComponent(ref)}`

export const discoverBrowseHref = (axis: BrowseAxis, kind: CatalogueKind, key: string): string =>
  `/discover/browse/${axis}/${kind}/${encodeURIComponent(key)}`

export const studioHref = (
  ref: string,
  kind: CatalogueKind = ref.startsWith('tmdb:network:') ? 'series' : 'film',
): string => discoverBrowseHref('studio', kind, ref)

/** A title that the library has opens there. */
export const catalogueCardHref = ({ ref, kind, in_library }: CatalogueCard): string =>
  in_library ? (itemPath({ kind, id: in_library.item_id }) ?? '') : discoverTitleHref(ref)
