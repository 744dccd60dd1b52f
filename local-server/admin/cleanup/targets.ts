import type { CleanupRequestItem } from '#admin/cleanup/records.ts'
import type { CleanupTitleKind } from '#library/records.ts'
import type { Library } from '../../library/library.ts'
import type { Entry } from '../../library/titles/entries.ts'
import { copyOf, totalBytes } from '../files.ts'

/** What a request item comes to in the library as it is now. */
export interface Target {
  request: CleanupRequestItem
  title: Entry
  kind: CleanupTitleKind
  /** The film itself, or the episodes or tracks that are named. */
  going: Entry[]
  /** Further ones in the same files. */
  shared: Entry[]
}

const kinds: Record<string, CleanupTitleKind> = { film: 'movie', series: 'series', album: 'album' }

/** How much of its size a title keeps when it is replaced. */
const SMALLER = 0.4

export function targetOf(library: Library, request: CleanupRequestItem): Target | undefined {
  const { item_id, seasons, leaves } = request
  const title = library.find(item_id)
  const kind = kinds[title?.item.kind ?? '']
  if (!title || !kind) return
  const all = library.leavesOf(title)
  const going = all.filter(
    ({ item }) => (!seasons || seasons.includes(item.season_number ?? 0)) && (!leaves || leaves.includes(item.id)),
  )
  // Cartoons come two to a file.
  const fileOf = ({ item }: Entry) => `${item.season_id} ${Math.ceil((item.episode_number ?? 0) / 2)}`
  const files = new Set(title.genres.includes('Animation') ? going.map(fileOf) : [])
  return { request, title, kind, going, shared: all.filter((leaf) => files.has(fileOf(leaf)) && !going.includes(leaf)) }
}

export const sizeOf = ({ going, shared }: Target): number => totalBytes([...going, ...shared])

export const savedByReplacing = (target: Target): number => Math.round(sizeOf(target) * (1 - SMALLER))

/** Seasons and titles go with the last of what they hold. */
export function deleteFiles(library: Library, { title, going, shared }: Target): void {
  library.remove(...going, ...shared)
  const isEmpty = (entry: Entry) => entry.children.length > 0 && library.childrenOf(entry).length === 0
  library.remove(...library.childrenOf(title).filter(isEmpty))
  if (isEmpty(title)) library.remove(title)
}

export function shrinkFiles(library: Library, { title, going, shared }: Target): void {
  const ids = new Set([...going, ...shared].map(({ item }) => item.id))
  const shrink = (leaf: Entry): Entry => {
    if (!ids.has(leaf.item.id)) return leaf
    const extra = leaf.extra()
    const file = { ...extra.file, size_bytes: Math.round(totalBytes([leaf]) * SMALLER) }
    return { ...leaf, extra: () => ({ ...extra, file }) }
  }
  library.put(copyOf(library, title, shrink))
}
