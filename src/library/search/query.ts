import { itemPath } from '#core/ui/text.ts'
import type { LibraryItem, SearchHit } from '../records.ts'

const plainLetters: Record<string, string> = {
  ł: 'l',
  đ: 'd',
  ø: 'o',
  ß: 'ss',
  æ: 'ae',
  œ: 'oe',
  ð: 'd',
  þ: 'th',
  ı: 'i',
}

/** Two texts that give the same are the same search: case, accents and punctuation do not count. */
export const normalizeQuery = (text: string): string =>
  text
    .normalize('NFD')
    .replace(/[\p{M}'’ʼ‘`]/gu, '')
    .toLocaleLowerCase()
    .replace(/[łđøßæœðþı]/g, (letter) => plainLetters[letter] ?? letter)
    .replace(/[^\p{L}\p{N}]+/gu, ' ')
    .trim()

export const searchPath = (text: string): string =>
  text.trim() ? `/search?${new URLSearchParams({ q: text })}` : '/search'

/** Pages of results overlap when the library changes between them. */
export const hitKey = ({ type, name = '', item, discovery }: SearchHit): string =>
  item?.id ?? discovery?.ref ?? `${type}:${name}`

/** Episodes and tracks have no page of their own. */
export function hitPath(item: LibraryItem): string | undefined {
  const { kind, series_id, album_id } = item
  if (kind === 'episode' && series_id) return itemPath({ kind: 'series', id: series_id })
  if (kind === 'track' && album_id) return itemPath({ kind: 'album', id: album_id })
  return itemPath(item)
}
