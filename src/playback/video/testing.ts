/*
 * Replaces the video player in tests that mock `player.ts`. The mocked factory makes a fake, adds
 * it to a shared list and hands out only its `player` part; the test finds the fake in that list,
 * sends snapshots in through `show` and reads the commands back from `calls`. Nothing here empties
 * the list, so it grows with each player made.
 */
import { vi } from 'vitest'
import type { PlaybackOpenOptions, PlaybackSnapshot } from '../engine/playback.ts'
import { aPlan } from '../engine/testing.ts'
import type { VideoPlayer } from './player.ts'

export const aSnapshot = (more: Partial<PlaybackSnapshot> = {}): PlaybackSnapshot => ({
  status: 'playing',
  position: 100,
  startKnown: true,
  wantsPlay: true,
  duration: 600,
  played: 60,
  buffered: [],
  bufferAhead: 20,
  mode: 'hls_rendvik',
  plan: aPlan(),
  qualities: [],
  quality: 'auto',
  height: undefined,
  audioTracks: [],
  audioIndex: undefined,
  subtitleTracks: [],
  subtitleIndex: null,
  secondaryIndex: null,
  cues: [],
  secondaryCues: [],
  subtitleStatus: undefined,
  switching: false,
  autoplayBlocked: false,
  error: undefined,
  ...more,
})

/** Stands for the player of one title: notes what it is told, and shows what the test says. */
export class FakePlayer {
  opened: [itemId: string, options: PlaybackOpenOptions] | undefined
  calls: string[] = []
  /** How long the server takes to hear of the end. */
  closes: Promise<void> = Promise.resolve()
  #shown = aSnapshot()
  #listener: ((snapshot: PlaybackSnapshot) => void) | undefined

  /**
   * Builds on the defaults, not on the snapshot before: after `show({ position: 200 })`, a `show({
   * switching: true })` is back at position 100.
   */
  show(more: Partial<PlaybackSnapshot>): void {
    this.#shown = aSnapshot(more)
    this.#listener?.(this.#shown)
  }

  /**
   * Keeps a command as one string, so `seek(30)` is noted as `seek 30`.
   */
  #note =
    (name: string) =>
    (...args: unknown[]) =>
      void this.calls.push([name, ...args].join(' '))

  readonly player = {
    media: { bandwidthEstimate: () => undefined },
    controller: {
      open: async (itemId: string, options: PlaybackOpenOptions) => {
        this.opened = [itemId, options]
      },
      close: () => {
        // Dropped before `closes` settles, so a snapshot shown during a slow close reaches nobody.
        this.#listener = undefined
        this.calls.push('close')
        return this.closes
      },
      subscribe: (listener: (snapshot: PlaybackSnapshot) => void) => {
        // Holds one listener: a second subscription replaces the first. The listener hears nothing
        // until the next `show`, and the function returned below does not detach it; `close` does.
        this.#listener = listener
        return () => {}
      },
      ...Object.fromEntries(
        ['play', 'pause', 'toggle', 'seek', 'skip', 'setPrivate', 'setSubtitle', 'suspend', 'restore'].map((name) => [
          name,
          this.#note(name),
        ]),
      ),
    },
  } as unknown as VideoPlayer
}

/** Every title opened from now on, the latest last; give it to a mock of `player.ts`. */
export const players: FakePlayer[] = []

/**
 * Before any title is opened this gives a new fake that is not in `players`, so two calls give two
 * different ones.
 */
export const latest = (): FakePlayer => players.at(-1) ?? new FakePlayer()

export const createVideoPlayer = vi.fn(() => {
  const fake = new FakePlayer()
  players.push(fake)
  return fake.player
})
