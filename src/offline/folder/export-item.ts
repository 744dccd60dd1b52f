/*
 * Copies one download into a picked folder and reports how that went. Limits on file size and free
 * space are tested first, then the blob is hashed from end to end, and nothing is written until
 * its size and digest agree with the download. After that come the media file, the subtitles, the
 * markers and the poster, whose paths, sizes and digests are gathered into one JSON record. The
 * record of an earlier export, if there is one, settles which subtitle files may be replaced.
 */
import { type Bytes, bytesOf, feedBlob } from '#core/platform/storage/bytes.ts'
import type { PickedFolder } from '#core/platform/storage/contract.ts'
import { ignore } from '#core/platform/storage/errors.ts'
import { Sha256 } from '#core/platform/storage/sha256.ts'
import type { DownloadRecord } from '../records.ts'
import { digestOf, readSmall, readSmallText, writeAtomic } from './files.ts'
import { type ExportRecord, type ExportSubtitle, ITEMS_PATH, itemFileName, LIMITS, MARKERS_NAME } from './format.ts'
import { type ExportPaths, pathKey, srtPaths } from './paths.ts'
import { buildExportRecord } from './record.ts'
import { toSrt, toVtt } from './subtitles.ts'

const CHUNK_SIZE = 16_777_216

export interface ExportEntry {
  download: DownloadRecord
  /**
   * Called only after the size and space checks, so a refused item never opens its bytes.
   */
  blob(): Promise<Blob>
}

export type OnExport = (key: string, progress: { bytes: number; size: number }) => void

export interface ExportOptions {
  files: PickedFolder
  server: { id: string; name: string }
  /** The writer's client identity. */
  app: string
  onProgress?: OnExport
  signal?: AbortSignal
  now?: () => number
  chunkSize?: number
}

export interface ExportedItem {
  key: string
  /**
   * `exportItem` does not return 'already', 'not_exportable' or 'failed' itself; a write that
   * fails leaves it as an exception.
   */
  status:
    | 'written'
    | 'replaced'
    | 'already'
    | 'not_exportable'
    | 'too_large'
    | 'no_space'
    | 'integrity'
    | 'skipped'
    | 'failed'
  /** Of the media file. */
  path?: string
  /** Styled subtitles were flattened in their copies for other players. */
  lossy?: boolean
  error?: unknown
}

export const jsonBlob = (value: unknown): Blob =>
  new Blob([JSON.stringify(value, null, 2)], { type: 'application/json' })

/** An import from another server stays that server's. */
export const serverOf = ({ serverId }: DownloadRecord, own: ExportOptions['server']): ExportOptions['server'] =>
  serverId && serverId !== own.id ? { id: serverId, name: '' } : own

const measure = async (bytes: Bytes) => ({ size: bytes.length, sha256: await digestOf(bytes) })

async function writeText(files: PickedFolder, path: string, text: string) {
  const bytes = new TextEncoder().encode(text)
  await writeAtomic(files, path, new Blob([bytes]))
  return measure(bytes)
}

/** Nothing when it was cancelled. */
async function check(key: string, blob: Blob, options: ExportOptions): Promise<string | undefined> {
  const { signal, onProgress, chunkSize = CHUNK_SIZE } = options
  const hasher = new Sha256()
  while (hasher.length < blob.size) {
    // Tested between chunks only. The empty result becomes 'skipped' in `exportItem`, at a point
    // where nothing has been written.
    if (signal?.aborted) return
    // The hasher's length doubles as the read position. With the default chunk, a blob of
    // 40,000,000 bytes is read up to 16,777,216, then 33,554,432, then its end, since `slice`
    // stops at the blob's size.
    await feedBlob(hasher, blob.slice(hasher.length, hasher.length + chunkSize))
    onProgress?.(key, { bytes: hasher.length, size: blob.size })
  }
  return hasher.hex()
}

/** Beside a subtitle file of the user's, never in its place: what a record names, the next export replaces. */
async function ownCopyPath(files: PickedFolder, path: string, text: string, old?: ExportRecord): Promise<string> {
  // A missing file and an empty one both leave the path free.
  if (old?.subtitles.some(({ srt }) => pathKey(srt) === pathKey(path)) || !(await files.stat(path))?.size) return path
  // A file with exactly this text is taken over even without a record. One that is too large or
  // cannot be read does not match and is left alone.
  const isOurs = (await readSmallText(files, path, LIMITS.sidecar).catch(ignore)) === text
  // `Films/A/A.en.srt` becomes `Films/A/A.en.orvan.srt`.
  return isOurs ? path : path.replace(/srt$/, 'orvan.srt')
}

async function writeSubtitles(
  files: PickedFolder,
  { subtitles }: DownloadRecord,
  { dir, base }: ExportPaths,
  itemFolder: string,
  old: ExportRecord | undefined,
): Promise<ExportSubtitle[]> {
  // One path per subtitle in the same order, which is why the position in the list, not `index`,
  // picks the path below.
  const copies = srtPaths(dir, base, subtitles)
  const written: ExportSubtitle[] = []
  for (const [at, { index, forced, default: isDefault, codec, language, title, ...kept }] of subtitles.entries()) {
    const text = toSrt(kept.text, kept.format)
    const srt = await ownCopyPath(files, copies[at] as string, text, old)
    await writeAtomic(files, srt, new Blob([text], { type: 'text/plain;charset=utf-8' }))

    const format = kept.format === 'ass' ? 'ass' : 'vtt'
    // Named by the track's `index`, so two tracks with the same index and format would share one
    // file.
    const sidecar = `sub-${index}.${format}`
    written.push({
      index,
      forced,
      default: isDefault,
      format,
      codec: codec || undefined,
      srt,
      sidecar,
      ...(await writeText(files, `${itemFolder}/${sidecar}`, kept.format === format ? kept.text : toVtt(kept.text))),
      language: language || undefined,
      title: title || undefined,
    })
  }
  return written
}

/** The episodes of a series share one picture, and so do the tracks of an album: one that is there stays. */
async function writePoster(files: PickedFolder, { poster }: DownloadRecord, path: string) {
  if (!poster) return
  const size = (await files.stat(path))?.size
  // A record that names a larger one could not be imported.
  if ((size ?? poster.data.byteLength) > LIMITS.poster) return
  // An empty file passes the limit above but counts as absent here, so the download's picture
  // replaces it.
  const there = size ? await readSmall(files, path, LIMITS.poster) : undefined
  const picture = there ?? new Blob([poster.data], { type: poster.type })
  if (!there) await writeAtomic(files, path, picture)
  return { path, ...(await measure(await bytesOf(picture))), content_type: poster.type }
}

export async function exportItem(
  { download, blob: readBlob }: ExportEntry,
  paths: ExportPaths,
  old: ExportRecord | undefined,
  options: ExportOptions,
  exportedAt: string,
): Promise<ExportedItem & { record?: ExportRecord }> {
  const { files, onProgress } = options
  const { key, size, subtitles, markers, poster } = download
  // Each subtitle counts twice because it is written as an SRT copy and as a sidecar. A file of
  // 1,000,000 bytes, a poster of 50,000 and one text of 20,000 characters need 1,090,000. It is an
  // estimate, as `length` counts UTF-16 units and not bytes.
  const needed = subtitles.reduce((sum, { text }) => sum + 2 * text.length, size + (poster?.data.byteLength ?? 0))
  if (files.maxFileSize && size > files.maxFileSize) return { key, status: 'too_large' }
  // When the free space is unknown, `needed` stands in for it and the comparison is false, so the
  // export goes ahead.
  if (((await files.free?.().catch(ignore)) ?? needed) < needed) return { key, status: 'no_space' }

  const blob = await readBlob()
  const sha256 = await check(key, blob, options)
  if (!sha256) return { key, status: 'skipped' }
  // A download without a digest is held to its size alone; the digest just computed then goes into
  // the record.
  if (blob.size !== size || (download.sha256 && download.sha256 !== sha256)) return { key, status: 'integrity' }

  await writeAtomic(files, paths.file, blob)
  onProgress?.(key, { bytes: size, size })
  const server = serverOf(download, options.server)
  const itemFolder = `${ITEMS_PATH}/${itemFileName(server.id, download.itemId)}`
  const writeMarkers = () => writeText(files, `${itemFolder}/${MARKERS_NAME}`, JSON.stringify(markers))
  const written = {
    path: paths.file,
    subtitles: await writeSubtitles(files, download, paths, itemFolder, old),
    markers: markers.length > 0 ? { path: MARKERS_NAME, ...(await writeMarkers()) } : undefined,
    poster: await writePoster(files, download, paths.poster),
  }
  // Last: only what is whole has a record.
  const record = buildExportRecord({ ...download, sha256 }, server, written, exportedAt)
  await writeAtomic(files, `${itemFolder}.json`, jsonBlob(record))
  const lossy = subtitles.some(({ format }) => format === 'ass')
  return { key, status: old ? 'replaced' : 'written', path: paths.file, ...(lossy && { lossy }), record }
}
