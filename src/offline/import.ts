/*
 * Brings the items of an export folder back as offline downloads. `scanExportFolder` reads the
 * records and compares just the sizes of the media files, `matchExportRecord` sets a record
 * against the downloads on the device, and `importItem` copies the film of an `ok` item, has it
 * checked against its hash and saves a ready record. The new copy always goes to a free file, and
 * the old one is retired only after the save, so a failed import leaves the earlier download as it
 * was.
 */
import type { PlaybackMarker } from '#core/api/records.ts'
import type { OnCopy, PickedFolder, StorageAdapter } from '#core/platform/storage/contract.ts'
import { adoptFromFolder, orRemove } from '#core/platform/storage/copy.ts'
import { AdoptError, ignore, NotAnExportError, RecordError, type RecordFault } from '#core/platform/storage/errors.ts'
import { downloadKey } from '#core/platform/storage/records.ts'
import type { OfflineStore } from '#core/platform/storage/store.ts'
import { isMarker } from './folder/checks.ts'
import { readExportMarker, readRecords, readSmallText, readVerified } from './folder/files.ts'
import { type ExportMarker, type ExportRecord, ITEMS_PATH, LIMITS } from './folder/format.ts'
import { downloadFields } from './folder/record.ts'
import { toVtt } from './folder/subtitles.ts'
import type { DownloadRecord, StoredSubtitle } from './records.ts'

export interface ScannedItem {
  name: string
  /** `missing`: the media file is absent or of another size. */
  status: 'ok' | 'missing' | 'invalid'
  /**
   * Set for `ok` and `missing`. An `invalid` item has a `fault` in its place.
   */
  record?: ExportRecord
  /** The size of the media file. */
  found?: number
  fault?: RecordFault
}

export interface FolderScan {
  marker: ExportMarker
  items: ScannedItem[]
}

export interface ImportContext {
  files: PickedFolder
  store: OfflineStore
  adapter: StorageAdapter
  /**
   * Part of the download's key; the folder's records name no profile.
   */
  profileId: string
  onProgress?: OnCopy
}

/** Throws `NotAnExportError`, or a `RecordError` for a folder of a newer schema. */
export async function scanExportFolder(folder: PickedFolder): Promise<FolderScan> {
  const marker = await readExportMarker(folder)
  if (!marker) throw new NotAnExportError()
  const items: ScannedItem[] = []
  for (const { name, record, error } of await readRecords(folder)) {
    if (record) {
      // A look that fails counts like an absent file: `found` stays undefined, matches no size,
      // and the item becomes `missing`.
      const found = (await folder.stat(record.file.path).catch(ignore))?.size
      items.push({ name, record, found, status: found === record.file.size ? 'ok' : 'missing' })
    } else items.push({ name, status: 'invalid', fault: error instanceof RecordError ? error.fault : 'schema' })
  }
  // Sorted so that the result does not depend on the order in which the folder lists its records.
  return { marker, items: items.sort((a, b) => a.name.localeCompare(b.name)) }
}

export function matchExportRecord(
  { item_id, server, file }: ExportRecord,
  downloads: readonly DownloadRecord[],
  profileId: string,
): { match: 'new' | 'already' | 'replace'; existing?: DownloadRecord } {
  // The key includes the profile, so a copy that belongs to another profile still gives `new`.
  const existing = downloads.find(({ key }) => key === downloadKey(profileId, item_id, server.id))
  if (!existing) return { match: 'new' }
  // The same hash is not enough: a download that is not yet `ready` gives `replace`.
  return { match: existing.state === 'ready' && existing.sha256 === file.sha256 ? 'already' : 'replace', existing }
}

const decode = (bytes: Uint8Array) => new TextDecoder().decode(bytes)

async function readSubtitles(files: PickedFolder, record: ExportRecord, itemFolder: string): Promise<StoredSubtitle[]> {
  const found: StoredSubtitle[] = []
  for (const { sidecar, srt, size, sha256, language, title, ...track } of record.subtitles) {
    const bytes = await readVerified(files, `${itemFolder}/${sidecar}`, { size, sha256 }, LIMITS.sidecar)
    // The recorded size and hash belong to the sidecar. The `.srt` is taken as it stands, so a
    // user's edits come along with it.
    const copy = bytes ? undefined : await readSmallText(files, srt, LIMITS.sidecar).catch(ignore)
    const text = bytes ? decode(bytes) : copy && toVtt(copy)
    // A track with no text from either place is left out, and the import goes on.
    if (!text) continue
    // The fallback has been converted, so it is `vtt` even where the track says `ass`.
    const format = bytes ? track.format : 'vtt'
    const codec = track.codec ?? (format === 'ass' ? 'ass' : 'webvtt')
    found.push({ ...track, codec, format, text, ...(language && { language }), ...(title && { title }) })
  }
  return found
}

async function readMarkers(
  files: PickedFolder,
  { markers }: ExportRecord,
  itemFolder: string,
): Promise<PlaybackMarker[]> {
  const bytes = markers && (await readVerified(files, `${itemFolder}/${markers.path}`, markers, LIMITS.markers))
  const list: unknown = bytes && JSON.parse(decode(bytes))
  // All or nothing: one entry that is no marker empties the list, as does an absent file.
  return Array.isArray(list) && list.every(isMarker) ? list : []
}

/** Pictures in the media tree are shared and get replaced by hand; another one is no reason to refuse a film. */
async function readPoster(files: PickedFolder, { poster }: ExportRecord): Promise<DownloadRecord['poster']> {
  if (!poster) return
  const bytes = await readVerified(files, poster.path, poster, LIMITS.poster).catch((error) => {
    // Only a picture that fails its check is passed over; other errors still end the import.
    if (!(error instanceof AdoptError || error instanceof RecordError)) throw error
  })
  return bytes ? { type: poster.content_type ?? 'image/jpeg', data: bytes.buffer } : undefined
}

/** Makes a ready download of an item of a folder. Its record is written once, when everything is there and checked. */
export async function importItem(
  { name, status, record }: ScannedItem,
  { files, store, adapter, profileId, onProgress }: ImportContext,
): Promise<DownloadRecord> {
  if (status !== 'ok' || !record) throw new Error(`import: ${name} is ${status}`)
  const { parts, partSize, backend, location } = adapter
  const { path, size, sha256 } = record.file
  const key = downloadKey(profileId, record.item_id, record.server.id)
  const before = await store.occupant(key)
  // A deleted record can still occupy the key and its file. It counts for `freeFile` and `retire`,
  // but its position and `watched` are not carried over.
  const existing = before?.deleted ? undefined : before
  // Never the file in use: with `q/s/e1` taken, the copy goes to a name such as `q/s/e1#1`.
  const file = await store.freeFile(key, before?.file)
  const itemFolder = `${ITEMS_PATH}/${name}`

  // The save lies inside as well, so a failure in the copy, in the sidecars or in the save removes
  // the new parts.
  const saved = await orRemove(parts, file, async () => {
    if (adapter.adopt) await adapter.adopt(file, { files, path }, sha256, onProgress)
    else await adoptFromFolder(parts, partSize, file, { files, path }, sha256, onProgress)
    // Subtitles, markers and poster are awaited while the draft is built, so nothing is saved
    // before they are read. The position of an existing copy wins over the folder's, and because
    // of `??` even a 0 there beats a recorded 40.
    return store.save(
      store.draft({
        ...downloadFields(record),
        profileId,
        itemId: record.item_id,
        serverId: record.server.id,
        registered: false,
        imported: true,
        file,
        location: location.id,
        backend,
        partSize,
        parts: Math.ceil(size / partSize),
        bytesDone: size,
        state: 'ready',
        positionS: existing?.positionS ?? record.position_s,
        watched: existing?.watched ?? record.watched,
        subtitles: await readSubtitles(files, record, itemFolder),
        markers: await readMarkers(files, record, itemFolder),
        poster: await readPoster(files, record),
      }),
    )
  })
  // The new copy is already recorded here, so a failure to retire the old one must not turn the
  // import into an error.
  if (before) await store.retire(before).catch(ignore)
  return saved
}
