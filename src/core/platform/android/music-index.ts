/*
 * Wraps the downloads table so that writes through it schedule a fresh list of playable tracks for
 * the shell. Reads pass straight through. A write that succeeds runs `written`, which starts one
 * timer, and `send` then reads the whole table, keeps the music and calls the bridge when the list
 * differs from the last one.
 */
import type { Table } from '../storage/contract.ts'
import { fsFileName } from '../storage/fs-adapter.ts'
import { type DownloadRecord, withDownloadDefaults } from '../storage/records.ts'
import type { AndroidBridge } from './bridge.ts'

const DELAY_MS = 500

/** A downloaded track, as the shell needs it to play music without the page. */
export interface MusicIndexTrack {
  key: string
  itemId: string
  title: string
  artist?: string
  album?: DownloadRecord['album']
  discNumber?: number
  trackNumber?: number
  durationS: number
  location: string
  name: string
  contentType: string
}

const isMusic = ({ state, deleted, kind, contentType }: DownloadRecord) =>
  state === 'ready' && !deleted && (kind === 'track' || contentType.startsWith('audio/'))

function trackOf(record: DownloadRecord): MusicIndexTrack {
  const { key, itemId, title = '', artist, album, discNumber, trackNumber, durationS, location, contentType } = record
  return {
    key,
    itemId,
    title,
    durationS,
    location,
    contentType,
    name: fsFileName(record.file),
    ...(artist ? { artist } : {}),
    ...(album ? { album } : {}),
    ...(discNumber ? { discNumber } : {}),
    ...(trackNumber ? { trackNumber } : {}),
  }
}

/** The same table, which tells the shell of its music shortly after every write. */
export function withMusicIndex(table: Table<DownloadRecord>, bridge: AndroidBridge): Table<DownloadRecord> {
  // True while a timer is pending, so ten writes within 500 ms cause one send.
  let due = false
  let sent: string | undefined

  async function send(): Promise<void> {
    // Cleared before the table is read, so that a write during the read or the call starts a timer
    // of its own.
    due = false
    try {
      const tracks = (await table.all()).filter(isMusic).map(withDownloadDefaults).map(trackOf)
      const list = JSON.stringify(tracks)
      if (list === sent) return
      // Remembered before the call is answered; the catch below forgets it, or an unchanged list
      // would not be sent again after a failure.
      sent = list
      await bridge.call('OrvanStorage', 'setMusicIndex', { tracks })
    } catch {
      // The next write sends it again.
      sent = undefined
    }
  }

  function written<T>(result: T): T {
    if (!due) setTimeout(send, DELAY_MS)
    due = true
    return result
  }

  return {
    get: (key) => table.get(key),
    all: () => table.all(),
    put: (record) => table.put(record).then(written),
    delete: (key) => table.delete(key).then(written),
    update: (key, change) => table.update(key, change).then(written),
  }
}
