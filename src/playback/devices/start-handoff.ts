import { router } from '#core/app/router.svelte.ts'
import type { Handoff, HandoffReason } from '../messages.ts'
import { musicState } from '../music-state.svelte.ts'
import { continueMusic, continueVideo } from './here.svelte.ts'
import { waitFor } from './wait-for.ts'

async function startVideo(handoff: Handoff, limitMs: number): Promise<HandoffReason | undefined> {
  const video = await continueVideo(handoff)
  const isOpen = () => video.itemId === handoff.item_id
  const started = await waitFor(() => {
    const status = video.snap?.status
    if (!isOpen() || status === 'error') return false
    return status === 'playing' || status === 'paused' || undefined
  }, limitMs)
  if (started) return
  const error = video.snap?.error?.key ?? ''
  if (isOpen()) void video.close()
  if (error === 'error.updating') return 'updating'
  return error.includes('server_busy') ? 'busy' : 'failed'
}

async function startMusic(handoff: Handoff, sameProfile: boolean, limitMs: number): Promise<HandoffReason | undefined> {
  const attempt = new AbortController()
  let asked = false
  void continueMusic(handoff, sameProfile, attempt.signal)
    .catch((error) => console.error('handoff: could not start', error))
    .then(() => {
      asked = true
    })
  const started = await waitFor(() => {
    // Until then it is about the music that played here before.
    if (!asked) return
    const { engaged, current, error, buffering } = musicState
    if (error || !engaged || current?.item.id !== handoff.item_id) return false
    return !buffering || undefined
  }, limitMs)
  if (!started) {
    // The sender takes the music back.
    attempt.abort()
    return musicState.error === 'busy' || musicState.error === 'updating' ? musicState.error : 'failed'
  }
  // Not before there is a queue to show.
  router.go('/now-playing')
  return
}

/** Goes on here with what another device sends; answers what kept it from starting in time. */
export const startHandoff = (
  handoff: Handoff,
  sameProfile: boolean,
  limitMs: number,
): Promise<HandoffReason | undefined> =>
  handoff.media === 'video' ? startVideo(handoff, limitMs) : startMusic(handoff, sameProfile, limitMs)
