import { reloadHooks } from './title.ts'
import { openVideo } from './video.svelte.ts'

/** Reloads the page; playback goes on from where it was once the page is back. */
export function reloadPage(): void {
  try {
    if (openVideo.itemId) reloadHooks.video?.()
    else reloadHooks.music?.()
  } catch (error) {
    console.error('saving playback', error)
  }
  location.reload()
}
