import type { MenuSubject } from '#core/shell/menu-subject.ts'
import type { CatalogueAlbum, CatalogueCard } from './records.ts'

type Entry = Pick<CatalogueCard, 'ref' | 'name' | 'in_library' | 'request'>

const subjectOf = ({ ref, name, in_library, request }: Entry, kind: MenuSubject['kind']): MenuSubject =>
  in_library ? { id: in_library.item_id, kind, name } : { id: ref, kind, name, catalogue: { ref, request } }

/** What the item menu acts on: the library's item when there is one, else the catalogue's entry. */
export const catalogueSubject = (card: CatalogueCard): MenuSubject => subjectOf(card, card.kind)
export const albumSubject = (album: CatalogueAlbum): MenuSubject => subjectOf(album, 'album')
