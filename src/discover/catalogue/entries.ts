import type { CatalogueAlbum, CatalogueCard } from '../records.ts'

/** What the rows and grids of the catalogue list, known by its ref. */
export type CatalogueEntry = { id: string; card: CatalogueCard } | { id: string; album: CatalogueAlbum }

export const catalogueEntries = (cards: CatalogueCard[]): CatalogueEntry[] =>
  cards.map((card) => ({ id: card.ref, card }))

export const albumEntries = (albums: CatalogueAlbum[]): CatalogueEntry[] =>
  albums.map((album) => ({ id: album.ref, album }))

export const entryKey = ({ id }: CatalogueEntry): string => id
