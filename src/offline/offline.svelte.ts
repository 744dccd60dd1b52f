import type { DownloadRecord, OfflineRule } from './records.ts'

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
  /** Transfers on their way, by the record's key. */
  readonly live: Readonly<Record<string, { bytes: number }>>
  loadRules(): Promise<void>
  ruleFor(seriesId: string): OfflineRule | undefined
  /** Keeps a watched mark for later; only a supported, available store can. */
  queue(mark: { kind: 'watched' | 'unwatched'; itemId: string }): void
}

/** This build keeps nothing on the device and says so to whoever asks. */
export const offline: Offline = {
  supported: false,
  status: 'unavailable',
  start: async () => {
    const { startUpdates } = await import('../core/updates/prompt.ts')
    await startUpdates().catch((error: unknown) => console.error('update watcher', error))
  },
  wake: () => {},
  find: () => undefined,
  live: {},
  loadRules: () => Promise.resolve(),
  ruleFor: () => undefined,
  queue: () => {},
}
