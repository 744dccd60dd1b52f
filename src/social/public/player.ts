import { ApiError, hasCode, type Message } from '#core/api/errors.ts'
import { browserMediaProbe } from '#core/media/browser-probe.ts'
import { probeMediaCaps } from '#core/media/capabilities.ts'
import { fetchServerText, probeMediaStatus } from '#core/media/server-media.ts'
import { MediaAdapter, warmLibrary } from '#playback/engine/adapter.ts'
import { PlaybackController } from '#playback/engine/controller.ts'
import type { PlaybackApi } from '#playback/engine/plan.ts'
import type { PlaybackEnv } from '#playback/engine/playback.ts'
import { playbackPolicy } from '#playback/engine/policy.ts'
import { guestMediaUrl } from './media-url.ts'

// This module comes when a guest has pressed Watch.
warmLibrary()

const browserConnectivity: PlaybackEnv['connectivity'] = {
  online: () => navigator.onLine,
  subscribe(listener) {
    const undo = new AbortController()
    for (const type of ['online', 'offline']) {
      addEventListener(type, () => listener(navigator.onLine), { signal: undo.signal })
    }
    return () => undo.abort()
  },
}

const probeStatus = (address: string) => probeMediaStatus(address, 'omit')

/** The controller keeps only the words of a refusal. */
function asApiError({ key, params }: Message): ApiError {
  const status = key === 'error.not_found' ? 404 : key === 'error.guest_session' ? 401 : 0
  return new ApiError({ status, code: key.replace(/^error\./, ''), messageKey: key, params })
}

/** Plays through the calls of a guest; `onerror` hears why it cannot go on. */
export function createGuestController(
  element: HTMLVideoElement,
  api: PlaybackApi,
  onerror: (error: ApiError) => void,
): PlaybackController {
  const policy = playbackPolicy()
  const controller = new PlaybackController({
    api: {
      ...api,
      // The controller shrugs off a refused report, and would play on from its buffer.
      progress: (...report) =>
        api.progress(...report).catch((error) => {
          if (hasCode(error, 'guest_session')) onerror(error)
          throw error
        }),
    },
    policy,
    media: new MediaAdapter(element, policy, probeStatus),
    mediaUrl: (address) => guestMediaUrl(address),
    caps: () => probeMediaCaps(browserMediaProbe(element)),
    connectivity: browserConnectivity,
    // The server keeps no place for a guest, and no other device goes on with this film.
    freshMs: Number.POSITIVE_INFINITY,
    probeStatus,
    fetchText: (address, signal) => fetchServerText(address, signal, { credentials: 'omit' }),
  })
  controller.subscribe(({ error }) => error && onerror(asApiError(error)))
  return controller
}
