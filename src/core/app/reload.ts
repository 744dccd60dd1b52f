import { openVideo } from './video.svelte.ts'

/** Where a tab keeps what played before a reload. */
export const PLAYBACK_KEY = 'orvan.playback.reload'

/** Saves playback before the page reloads; the video host and the music state fill these in. */
export const reloadHooks: { video?: () => void; music?: () => void } = {}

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
