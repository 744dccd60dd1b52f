import { playbackApi } from '../../api.ts'
import { MusicState } from '../../music-state.svelte.ts'
import { QueueWatch } from '../queue-watch.ts'
import { ServerQueue } from '../server-queue.ts'
import { MusicEngine } from './engine.ts'

/** A music player that nobody has used; `close` takes it out of the page. */
export function newPlayer() {
  const state: Readonly<MusicState> = new MusicState()
  const queue = new ServerQueue(state)
  const watch = new QueueWatch(state, queue)
  const engine = new MusicEngine({ state, queue, watch, api: playbackApi(), quietApi: playbackApi() })
  return { state, queue, watch, engine, close: engine.init() }
}
