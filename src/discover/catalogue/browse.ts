/*
 * Reads the axis and kind of a browse page from plain text, and builds its paged list with each
 * card wrapped as an entry known by its ref.
 */
import { PagedList } from '#core/lists/paged-list.svelte.ts'
import { discoverApi } from '../api.ts'
import type { BrowseAxis, BrowsePage, CatalogueKind } from '../records.ts'
import { type CatalogueEntry, catalogueEntries } from './entries.ts'

export type BrowseList = PagedList<CatalogueEntry, Omit<BrowsePage, 'items'> & { items: CatalogueEntry[] }>

export const browseSorts = ['popular', 'rating'] as const
export type BrowseSort = (typeof browseSorts)[number]

/**
 * Gives back the matching literal, which narrows the type without a cast, or undefined for an
 * absent or unknown text.
 */
export const browseAxis = (text: string | undefined): BrowseAxis | undefined =>
  (['genre', 'year', 'studio'] as const).find((axis) => axis === text)

export const browseKind = (text: string | undefined): CatalogueKind | undefined =>
  (['film', 'series'] as const).find((kind) => kind === text)

export const browseList = (axis: BrowseAxis, kind: CatalogueKind, key: string, sort: string): BrowseList =>
  new PagedList(async (cursor) => {
    const page = await discoverApi().browse(axis, kind, key, sort, cursor)
    // The other fields of the page pass through unchanged.
    return { ...page, items: catalogueEntries(page.items) }
  })
