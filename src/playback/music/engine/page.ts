/*
 * Builds the engine from the shared state, queue and watch, with a second API client for quiet
 * requests, and initialises it before handing it out.
 */
import { createPageClient } from '#core/api/client.ts'
import { playbackApi } from '../../api.ts'
import { musicState } from '../../music-state.svelte.ts'
import { queueWatch, serverQueue } from '../queue.ts'
import { MusicEngine } from './engine.ts'

/** Makes the one music player of the page. */
export function openEngine(): MusicEngine {
  const engine = new MusicEngine({
    state: musicState,
    queue: serverQueue,
    watch: queueWatch,
    api: playbackApi(),
    quietApi: playbackApi(createPageClient(false)),
  })
  engine.init()
  return engine
}
