import { router } from '#core/app/router.svelte.ts'
import { openVideo } from '#core/app/video.svelte.ts'
import { viewer } from '#core/app/viewer.svelte.ts'
import { type PlaybackReloadRecord, takeReloadState } from './reload-state.ts'

/** Takes up the music or the mini player again after a reload; the player screen sees to its own video. */
export async function restore(): Promise<void> {
  const { path } = router
  const saved = takeReloadState(true)
  if (!saved) return
  try {
    if (saved.kind === 'music') await (await viewer.unlessGone(import('./music/restore.ts'))).restoreMusic(saved)
    else await restoreMini(saved, path)
  } catch (error) {
    console.error('restoring playback', error)
  }
}

async function restoreMini(saved: Exclude<PlaybackReloadRecord, { kind: 'music' }>, path: string): Promise<void> {
  const { host } = await viewer.unlessGone(import('./video/host.svelte.ts'))
  // Somebody was quicker.
  if (router.path !== path || router.route.chrome === 'full' || openVideo.itemId) return
  host.place('mini')
  host.open(saved.itemId, saved.position, { private: saved.private, autoplay: saved.playing })
}
