import { feedBlob } from '#core/platform/storage/bytes.ts'
import type { PickedFolder } from '#core/platform/storage/contract.ts'
import { ignore } from '#core/platform/storage/errors.ts'
import { Sha256 } from '#core/platform/storage/sha256.ts'
import type { ExportEntry } from './export-item.ts'
import { readRecords } from './files.ts'
import type { ExportRecord } from './format.ts'
import { pathKey } from './paths.ts'

const READ_AT_ONCE = 4_194_304

export interface FolderIndex {
  /** The valid records by their item's name. */
  byName: Map<string, ExportRecord>
  /** The names of the items by the `pathKey` of their media file. */
  taken: Map<string, string>
}

export async function indexExportFolder(folder: PickedFolder): Promise<FolderIndex> {
  const index: FolderIndex = { byName: new Map(), taken: new Map() }
  for (const { name, record } of await readRecords(folder)) {
    if (!record) continue
    index.byName.set(name, record)
    index.taken.set(pathKey(record.file.path), name)
  }
  return index
}

async function digestOfStart(blob: Blob, size: number): Promise<string> {
  const hasher = new Sha256()
  await feedBlob(hasher, blob.slice(0, size))
  return hasher.hex()
}

/**
 * Whether a file lies there that is somebody else's. Ours is the one that the item's record describes, and whatever an
 * export that broke off has left of this very download.
 */
export async function holdsOther(
  folder: PickedFolder,
  path: string,
  { download, blob }: ExportEntry,
  old: ExportRecord | undefined,
): Promise<boolean> {
  const size = (await folder.stat(path))?.size
  if (!size || (old?.file.size === size && pathKey(old.file.path) === pathKey(path))) return false
  if (size > download.size) return true
  const hasher = new Sha256()
  while (hasher.length < size) {
    const piece = await folder.read(path, hasher.length, READ_AT_ONCE).catch(ignore)
    if (!piece?.size) return true
    await feedBlob(hasher, piece)
  }
  return hasher.hex() !== (size === download.size ? download.sha256 : await digestOfStart(await blob(), size))
}

const folderOf = (path: string) => pathKey(path.slice(0, path.lastIndexOf('/')))

/**
 * Removes what an item's earlier export left at other paths. Anybody may have written that record, so it is believed
 * only about a file of its size in the media tree and the subtitles beside it, and never against a present record.
 */
export async function removeLeftovers(folder: PickedFolder, old: ExportRecord, present: ExportRecord[]): Promise<void> {
  const { path, size } = old.file
  if (!/^(Films|Series|Music)\//.test(path)) return
  const isOwned = (some: string) =>
    present.some(({ file, subtitles, poster }) =>
      [file.path, poster?.path ?? '', ...subtitles.map(({ srt }) => srt)].map(pathKey).includes(pathKey(some)),
    )
  const beside = old.subtitles
    .map(({ srt }) => srt)
    .filter((srt) => srt.endsWith('.srt') && folderOf(srt) === folderOf(path))
  const isAsRecorded = (await folder.stat(path).catch(ignore))?.size === size
  for (const leftover of isAsRecorded ? [path, ...beside] : beside) {
    if (!isOwned(leftover)) await folder.remove(leftover).catch(ignore)
  }
}
