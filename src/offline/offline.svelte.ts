import type { DownloadRecord, LocalPlayback, OfflineRule, WatchOperation } from './records.ts'

/** What the screens use of downloads on this device. */
interface Offline {
  readonly supported: boolean
  readonly status: 'idle' | 'starting' | 'ready' | 'unavailable'
  /** Called at every choice of a profile. The background worker serves updates too, so they start here. */
  start(): Promise<void>
  /** Looks for work at once. */
  wake(): void
  /** The current profile's download of an item, in any state. */
  find(itemId: string): DownloadRecord | undefined
  /** The current profile's complete downloads, the newest first. */
  readonly ready: readonly DownloadRecord[]
  /** Opens a stored copy to play it; nothing when it is not (any more) on this device. */
  local(itemId: string): Promise<LocalPlayback | undefined>
  /** Transfers on their way, by the record's key. */
  readonly live: Readonly<Record<string, { bytes: number }>>
  loadRules(): Promise<void>
  ruleFor(seriesId: string): OfflineRule | undefined
  /** Notes on the device how far a stored copy was watched. */
  played(itemId: string, positionS: number, durationS: number): void
  /** Keeps what the server has to hear for later; only a supported, available store can. */
  queue(operation: WatchOperation): void
}

/** This build keeps nothing on the device and says so to whoever asks. */
export const offline: Offline = {
  supported: false,
  status: 'unavailable',
  start: async () => {
    try {
      const { startUpdates } = await import('#core/updates/prompt.ts')
      await startUpdates()
    } catch (error) {
      console.error('update watcher', error)
    }
  },
  wake: () => {},
  find: () => undefined,
  ready: [],
  local: () => Promise.resolve(undefined),
  live: {},
  loadRules: () => Promise.resolve(),
  ruleFor: () => undefined,
  played: () => {},
  queue: () => {},
}
