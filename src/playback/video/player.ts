import { connectivity } from '#core/app/connectivity.svelte.ts'
import { serverBase } from '#core/app/server.ts'
import { viewer } from '#core/app/viewer.svelte.ts'
import { browserMediaProbe } from '#core/media/browser-probe.ts'
import { probeMediaCaps } from '#core/media/capabilities.ts'
import { fetchServerText, probeMediaStatus } from '#core/media/server-media.ts'
import { local } from '#core/plain/storage.ts'
import { playbackApi } from '../api.ts'
import { MediaAdapter, warmLibrary } from '../engine/adapter.ts'
import { PlaybackController } from '../engine/controller.ts'
import type { Log, PlaybackEnv } from '../engine/playback.ts'
import { playbackPolicy } from '../engine/policy.ts'
import { bandwidthHint } from './bandwidth.ts'
import { deviceName } from './device-name.ts'
import { localPlanApi } from './local-plans.ts'

const DEBUG_KEY = 'orvan.debug.player'

const debugLog: Log = (event, details = {}) => console.debug('player', event, JSON.stringify(details))

const loadDownloads = async () => (await import('#offline/offline.svelte.ts')).offline

// This module comes when somebody is about to press Play.
warmLibrary()

/** A stored copy that cannot be read any more is as gone as a file of the server. */
const storedStatus = (address: string) =>
  fetch(address).then(
    ({ status, body }) => {
      void body?.cancel()
      return status
    },
    () => 404,
  )

async function storedText(address: string, signal: AbortSignal): Promise<string> {
  const answer = await fetch(address, { signal })
  return answer.text()
}

/** A stored copy plays on whatever the network does. */
const localConnectivity = (isLocal: () => boolean): PlaybackEnv['connectivity'] => ({
  online: () => isLocal() || connectivity.online,
  subscribe(listener) {
    const lost = () => isLocal() || listener(false)
    const undo = [connectivity.onRecovery(() => listener(true)), connectivity.onUnreachable(lost)]
    addEventListener('offline', lost)
    return () => {
      removeEventListener('offline', lost)
      for (const each of undo) each()
    }
  },
})

export interface VideoPlayer {
  controller: PlaybackController
  media: MediaAdapter
}

/** Plays one title on the page's video element, from this device or from the server. */
export function createVideoPlayer(element: HTMLVideoElement): VideoPlayer {
  const plans = localPlanApi(playbackApi(), loadDownloads, viewer)
  const probeStatus = (address: string) => (plans.owns(address) ? storedStatus(address) : probeMediaStatus(address))
  const media = new MediaAdapter(element, playbackPolicy(), probeStatus)
  media.subscribe((event) => {
    if (event.type === 'error' && event.kind === 'network' && !plans.local)
      void connectivity.confirmLoss(connectivity.recovered)
  })
  const controller = new PlaybackController({
    api: plans,
    media,
    connectivity: localConnectivity(() => plans.local),
    caps: () => probeMediaCaps(browserMediaProbe(element)),
    // Only a stored copy brings whole addresses: no plan may send the player to another host.
    mediaUrl: (address) => (plans.owns(address) ? address : `${serverBase()}/${address.replace(/^\//, '')}`),
    probeStatus,
    fetchText: (address, signal) =>
      plans.owns(address) ? storedText(address, signal) : fetchServerText(address, signal),
    bandwidthHint,
    deviceName: deviceName(navigator.userAgent),
    log: local.get(DEBUG_KEY) === null ? undefined : debugLog,
  })
  return { controller, media }
}
