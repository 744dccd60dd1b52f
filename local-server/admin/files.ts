import type { Library } from '../library/library.ts'
import type { Entry } from '../library/titles/entries.ts'

/** The size of a film, an episode or a track. */
export const bytesOf = ({ item, extra }: Entry): number => extra().file?.size_bytes ?? (item.runtime_s ?? 0) * 130_000

export const totalBytes = (leaves: Entry[]): number => leaves.reduce((sum, leaf) => sum + bytesOf(leaf), 0)

/** What has a folder of its own: films, series and albums. */
export const titlesOf = (library: Library): Entry[] =>
  library.list('with folders', (all) => all.filter(({ item }) => ['film', 'series', 'album'].includes(item.kind)))

/** A title's folder inside that of its library. */
export function folderOf({ item }: Entry): string {
  const own = item.year ? `${item.name} (${item.year})` : item.name
  return [item.artists?.[0]?.name ?? [], own]
    .flat()
    .map((name) => name.replaceAll('/', '-'))
    .join('/')
}

/** `*` stands for anything within a name and `**` for any names; a folder matches with all that it holds. */
export function matchesGlob(pattern: string, path: string): boolean {
  const wildcards: Record<string, string> = { '**': '.*', '*': '[^/]*', '?': '[^/]' }
  const source = pattern.replace(/\/+$/, '').replace(/\*\*|[^\p{L}\d]/gu, (sign) => {
    return wildcards[sign] ?? sign.replace(/[.+^${}()|[\]\\]/, '\\$&')
  })
  return new RegExp(`^${source}(/|$)`, 'i').test(path)
}

/** A title with only those of its parts that are still here, each leaf as `change` makes it. */
export function copyOf(library: Library, entry: Entry, change = (leaf: Entry) => leaf): Entry {
  if (entry.children.length === 0) return change(library.find(entry.item.id) ?? entry)
  return { ...entry, children: library.childrenOf(entry).map((child) => copyOf(library, child, change)) }
}
