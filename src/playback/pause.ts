import { openVideo } from '#core/app/video.svelte.ts'
import { pauseMusic } from './music.ts'

/** For what brings a sound of its own: the music and the video of this page wait until somebody plays them again. */
export function pausePlayback(): void {
  pauseMusic()
  if (openVideo.itemId) import('./video/host.svelte.ts').then(({ host }) => host.pause(), console.error)
}
