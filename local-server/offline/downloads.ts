import type { OfflineDownload, OfflineJob, OfflineRule } from '#offline/records.ts'
import { randomId } from '../accounts/secrets.ts'
import type { AccountState, DeviceState, ProfileState } from '../accounts/state.ts'
import { refuse } from '../handlers.ts'
import type { Household } from '../household.ts'
import type { Library } from '../library/library.ts'
import type { Entry } from '../library/titles/entries.ts'
import { type PreparedFile, prepareFile } from './files.ts'
import type { Preset } from './presets.ts'

export interface Download {
  entry: Entry
  preset: Preset
  asked_at: number
  /** What its file's address ends with. */
  token: string
  /** As the device last reported. */
  state: string
  bytes_done: number
  /** How far its profile had watched it by then. */
  reached_s: number
  /** A rule asked for it, and may take it away again. */
  by_rule?: boolean
  file?: PreparedFile
}

/** What one profile keeps on one device. */
export interface Shelf {
  account: AccountState
  profile: ProfileState
  device: DeviceState
  downloads: Map<string, Download>
  rules: Map<string, OfflineRule>
  /** Items that were held once. Only these does a sync take from the device: this server forgets all when it stops. */
  removed: Set<string>
}

export interface OfflineSettings {
  /** How long a job takes until it is ready; it is queued for the first third. */
  prepare_ms: number
  /** How many unfinished downloads an account may have. */
  limit: number
  /** Films that are prepared from now on are filled up to this size. */
  file_bytes: number
}

export type JobState = 'queued' | 'preparing' | 'failed'

export type Downloads = ReturnType<typeof createDownloads>

export function createDownloads({ now }: Household, library: Library) {
  const settings: OfflineSettings = { prepare_ms: 4000, limit: Number.POSITIVE_INFINITY, file_bytes: 0 }
  const shelves: Shelf[] = []
  /** Jobs that a test keeps in one state, by title; '' for all others. */
  const held = new Map<string, JobState | undefined>()

  const everywhere = () =>
    shelves.flatMap((shelf) => [...shelf.downloads.values()].map((download) => ({ shelf, download })))

  const fileOf = (download: Download): PreparedFile =>
    (download.file ??= prepareFile(download.entry, download.preset, settings.file_bytes, download.reached_s))

  function jobOf(download: Download): OfflineJob {
    const spec = { preset: download.preset.id }
    const { id } = download.entry.item
    const state = held.has(id) ? held.get(id) : held.get('')
    if (state) return { state, progress: state === 'preparing' ? 0.4 : 0, spec }
    const left = download.asked_at + settings.prepare_ms - now()
    const progress = 1 - (1.5 * left) / settings.prepare_ms
    if (left > 0) return progress < 0 ? { state: 'queued', progress: 0, spec } : { state: 'preparing', progress, spec }
    const { content, sha256 } = fileOf(download)
    return { state: 'ready', progress: 1, size_bytes: content.size, sha256, file_url: `/m/o/${download.token}`, spec }
  }

  function setBytes({ device }: Shelf, download: Download, bytes: number): void {
    device.offline_bytes = Math.max(0, device.offline_bytes + bytes - download.bytes_done)
    download.bytes_done = bytes
  }

  function remove(shelf: Shelf, id: string): boolean {
    const download = shelf.downloads.get(id)
    if (!download) return false
    setBytes(shelf, download, 0)
    shelf.downloads.delete(id)
    shelf.removed.add(id)
    if (!shelves.some((other) => other.profile === shelf.profile && other.downloads.has(id))) {
      library.viewer(shelf).downloaded.delete(id)
    }
    return true
  }

  /** Asking again changes nothing, unless the device has nothing of it yet and wants another preset. */
  function add(shelf: Shelf, entry: Entry, preset: Preset, more: Partial<Download> = {}): Download {
    const { id } = entry.item
    const known = shelf.downloads.get(id)
    if (known && (known.preset === preset || known.bytes_done > 0)) return known
    const { position_s: reached_s = 0 } = library.viewer(shelf).seen.get(id) ?? {}
    const download = {
      entry,
      preset,
      asked_at: now(),
      token: randomId(),
      state: 'waiting',
      bytes_done: 0,
      reached_s,
      ...more,
    }
    shelf.downloads.set(id, download)
    shelf.removed.delete(id)
    library.viewer(shelf).downloaded.add(id)
    return download
  }

  /** How many more downloads the account may ask for. */
  const room = ({ account }: Shelf): number =>
    settings.limit -
    everywhere().filter(({ shelf, download }) => shelf.account === account && download.state !== 'ready').length

  return {
    settings,
    shelves,
    held,
    everywhere,
    fileOf,
    add,
    remove,
    room,
    setBytes,

    view: (download: Download): OfflineDownload => ({ item_id: download.entry.item.id, job: jobOf(download) }),

    request(shelf: Shelf, leaves: Entry[], preset: Preset): Download[] {
      const fresh = leaves.filter(({ item }) => !shelf.downloads.has(item.id))
      if (fresh.length > Math.max(0, room(shelf))) {
        throw refuse(422, 'download_quota.queued', { params: { limit: settings.limit } })
      }
      // A file that could not be prepared is tried again.
      for (const { item } of leaves) {
        if (shelf.downloads.has(item.id) && held.get(item.id) === 'failed') held.delete(item.id)
      }
      return leaves.map((leaf) => add(shelf, leaf, preset))
    },
  }
}
