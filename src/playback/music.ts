import { reloadHooks } from '#core/app/reload.ts'
import { scopeKey } from '#core/app/scope.ts'
import { viewer } from '#core/app/viewer.svelte.ts'
import { setMusicFlag } from '#core/shell/music-presence.svelte.ts'
import type { MusicEngine } from './music/engine/engine.ts'
import { forgetQueue, loadMusicQueue, refreshMusicQueue } from './music/queue.ts'
import { musicState } from './music-state.svelte.ts'
import { saveReloadState } from './reload-state.ts'

let engine: Promise<MusicEngine> | undefined

function loadEngine(): Promise<MusicEngine> {
  engine ??= import('./music/engine/page.ts')
    .then(({ openEngine }) => openEngine())
    .catch((error) => {
      engine = undefined
      throw error
    })
  return engine
}

const command =
  <Name extends keyof MusicEngine>(name: Name) =>
  async (...args: Parameters<MusicEngine[Name]>): Promise<void> => {
    const player = await viewer.unlessGone(loadEngine())
    const run = player[name] as (...args: unknown[]) => unknown
    await run.apply(player, args)
  }

/** What the application may ask of the music player, which is loaded with the first command. */
export const music = {
  play: command('play'),
  playDownloaded: command('playDownloaded'),
  /** These two reject when nothing was added. */
  addNext: command('addNext'),
  addToEnd: command('addToEnd'),
  toggle: command('toggle'),
  resume: command('resume'),
  pause: command('pause'),
  stop: command('stop'),
  next: command('next'),
  previous: command('previous'),
  seek: command('seek'),
  jumpTo: command('jumpTo'),
  move: command('move'),
  remove: command('remove'),
  clear: command('clear'),
  dismiss: command('dismiss'),
  setVolume: command('setVolume'),
  setShuffle: command('setShuffle'),
  cycleRepeat: command('cycleRepeat'),
  continueQueue: command('continueQueue'),
}

/** Fetches the player before anybody presses Play: some browsers allow sound only right after the press. */
export const warmMusic = (): void => void loadEngine().catch(() => {})

/** Without a player there is nothing to pause, and none is loaded for it. */
export const pauseMusic = (): void => void engine?.then((player) => player.pause()).catch(console.error)

/** Music waits while a video plays. Settles once the system's media controls are free for it. */
export function holdMusic(on: boolean): Promise<void> | undefined {
  musicState.hold(on)
  return engine?.then((player) => player.hold(on)).catch(console.error)
}

let scope: string | undefined

/** Reads the queue again with everything else that is kept per profile; `wanted` by screens that show it. */
export function syncMusicScope(wanted: boolean): void {
  const before = scope
  scope = scopeKey()
  const isNew = before !== undefined && before !== scope
  if (isNew) refreshMusicQueue()
  // Whoever comes back to their profile finds the bar where it was, and only the server remembers that.
  const mayGoOn = isNew && viewer.known === 'profile'
  if ((wanted || mayGoOn) && !musicState.loaded) void loadMusicQueue()
}

function resetMusic(): void {
  forgetQueue()
  void engine?.then((player) => player.reset())
  setMusicFlag(false)
  musicState.reset()
}

viewer.onChange(resetMusic)

reloadHooks.music = () => {
  const { current, bar, position, playing, local, entries } = musicState
  if (!current || !bar) return
  saveReloadState({
    kind: 'music',
    entryId: current.id,
    itemId: current.item.id,
    position,
    playing,
    ...(local && { localItems: entries.map(({ item }) => item.id) }),
  })
}
