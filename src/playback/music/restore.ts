import { viewer } from '#core/app/viewer.svelte.ts'
import { setMusicFlag } from '#core/shell/music-presence.svelte.ts'
import { music } from '../music.ts'
import { musicState } from '../music-state.svelte.ts'
import type { MusicPlayback } from '../reload-state.ts'
import { loadMusicQueue } from './queue.ts'

/** Nobody has started anything since the page came back. */
const isIdle = () => !musicState.engaged && !musicState.held

/** Brings the music back as it was before the page reloaded, unless the queue has moved on. */
export async function restoreMusic(saved: MusicPlayback): Promise<void> {
  const { itemId, entryId, position, playing, localItems } = saved
  if (localItems) {
    const { offline } = await viewer.unlessGone(import('#offline/offline.svelte.ts'))
    await viewer.unlessGone(offline.start())
    const tracks = localItems.flatMap((id) => offline.findCopy(id) ?? [])
    if (!isIdle() || !tracks.some((track) => track.itemId === itemId)) return
    return music.playDownloaded(tracks, { startItemId: itemId, startS: position, paused: !playing })
  }
  await viewer.unlessGone(loadMusicQueue())
  if (!isIdle() || musicState.currentId !== entryId) return
  musicState.movedTo(position)
  musicState.offerBar(true)
  setMusicFlag(true)
  if (playing) await music.resume()
}
