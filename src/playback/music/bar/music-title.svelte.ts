import { withAppName } from '#core/app/title.svelte.ts'
import { musicState } from '../../music-state.svelte.ts'
import { setMediaTitle, trackTitle } from '../media-title.ts'

/** Keeps the current track in the page's title; answers the stop. */
export const trackMusicTitle = (): (() => void) =>
  $effect.root(() => {
    $effect(() => {
      const { current, bar, engaged } = musicState
      setMediaTitle('music', current && (bar || engaged) ? withAppName(trackTitle(current.item)) : undefined)
    })
    return () => setMediaTitle('music')
  })
