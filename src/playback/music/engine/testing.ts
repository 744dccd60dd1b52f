import { playbackApi } from '../../api.ts'
import { newQueue } from '../testing.ts'
import { MusicEngine } from './engine.ts'

/** A music player that nobody has used; `close` takes it out of the page. */
export function newPlayer() {
  const known = newQueue()
  const engine = new MusicEngine({ ...known, api: playbackApi(), quietApi: playbackApi() })
  return { ...known, engine, close: engine.init() }
}
