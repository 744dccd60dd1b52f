import { router } from '#core/app/router.svelte.ts'
import { openVideo } from '#core/app/video.svelte.ts'
import { viewer } from '#core/app/viewer.svelte.ts'
import type { NowPlayingInfo } from '#core/hub/messages.ts'
import { playPath } from '#core/ui/text.ts'
import { createLibraryApi } from '#library/api/library.ts'
import type { PlaybackStatus } from '../engine/playback.ts'
import { type Handoff, queueWindow } from '../messages.ts'
import { music } from '../music.ts'
import { musicState } from '../music-state.svelte.ts'

/* What plays on this page, and how it leaves and comes. */

type Host = typeof import('../video/host.svelte.ts')['host']

let host = $state.raw<Host>()

/** The video player comes with the first video. */
export async function loadHost(): Promise<Host> {
  host ??= (await viewer.unlessGone(import('../video/host.svelte.ts'))).host
  return host
}

const STATES: Partial<Record<PlaybackStatus, NowPlayingInfo['state']>> = {
  playing: 'playing',
  paused: 'paused',
  error: 'paused',
  ended: 'ended',
}

const isIndex = (index: number | null | undefined): index is number => typeof index === 'number'

function videoHere({ itemId, snap, level, position, resumePoint, private: hidden }: Host): NowPlayingInfo | undefined {
  const place = position ?? resumePoint
  // Another device would take a 0 at its word, and wind the title back.
  if (place === undefined) return
  return {
    item_id: itemId,
    media: 'video',
    state: snap ? (STATES[snap.status] ?? 'buffering') : 'paused',
    position_s: Math.max(0, place),
    ...(snap && snap.duration > 0 && { duration_s: snap.duration }),
    volume: level.volume,
    muted: level.muted,
    ...(snap?.audioIndex !== undefined && { audio_index: snap.audioIndex }),
    sub_indexes: [snap?.subtitleIndex, snap?.secondaryIndex].filter(isIndex),
    ...(hidden && { private: true }),
  }
}

function musicHere(): NowPlayingInfo | undefined {
  const { current, engaged, error, buffering, playing, position, duration, volume, muted, entries } = musicState
  if (!current || !engaged) return
  const { part, index } = queueWindow(entries, musicState.index)
  return {
    item_id: current.item.id,
    media: 'audio',
    state: error ? 'paused' : buffering ? 'buffering' : playing ? 'playing' : 'paused',
    position_s: Math.max(0, position),
    ...(duration > 0 && { duration_s: duration }),
    volume,
    muted,
    queue_item_ids: part.map(({ item }) => item.id),
    queue_index: index,
  }
}

/** What this page plays; a video comes before the music that waits for it. */
export const localNowPlaying = (): NowPlayingInfo | undefined =>
  openVideo.itemId && host ? videoHere(host) : musicHere()

export const isVideoOpen = (): boolean => openVideo.itemId !== undefined
/** Something would have to give way to what another device sends. */
export const isBusyHere = (): boolean => isVideoOpen() || musicState.wanted

/** What plays here, ready to move to another device. */
export interface LocalPlayback {
  title: string
  handoff: Handoff
}

export function localHandoff(): LocalPlayback | undefined {
  const info = localNowPlaying()
  if (!info) return
  const { item_id, media, position_s, state, audio_index, sub_indexes, queue_item_ids, queue_index } = info
  return {
    title: (media === 'video' ? host?.title : musicState.current?.item.name) ?? '',
    handoff: {
      item_id,
      media,
      position_s,
      paused: state !== 'playing' && state !== 'buffering',
      ...(audio_index !== undefined && { audio_index }),
      ...(sub_indexes?.length && { sub_indexes }),
      ...(info.private && { private: true }),
      ...(queue_item_ids && { queue_item_ids, queue_index, queue_version: musicState.version }),
    },
  }
}

/** Somebody may have watched on elsewhere during a long pause here. */
export const mayBeOvertaken = (): boolean => host?.controller?.placeIsOld === true

/** Goes on from where the server has the film. */
export async function catchUp(handoff: Handoff): Promise<void> {
  const { watch } = await createLibraryApi().item(handoff.item_id)
  if (watch?.position_s && !watch.watched) handoff.position_s = watch.position_s
}

/** Settles when the server knows the place, so that another device finds it there. */
export async function stopHere({ handoff }: LocalPlayback): Promise<void> {
  if (handoff.media === 'audio') return music.stop()
  const isOld = mayBeOvertaken()
  await host?.close()
  if (isOld) await catchUp(handoff)
}

/** Puts back what was stopped, paused, unless something else was started here since. */
export async function resumeHere({ handoff }: LocalPlayback): Promise<void> {
  if (isVideoOpen()) return
  if (handoff.media === 'audio') {
    if (!musicState.engaged) await continueMusic({ ...handoff, paused: true }, true)
  } else if (!musicState.wanted) {
    const video = await loadHost()
    // The player may have been left meanwhile.
    if (router.route.id !== 'player') video.place('mini')
    openHere(video, { ...handoff, paused: true })
  }
}

const openHere = (video: Host, { item_id, position_s, paused, audio_index, sub_indexes, ...rest }: Handoff) =>
  video.open(item_id, position_s, {
    choice: { audioIndex: audio_index, subtitleIndexes: sub_indexes },
    autoplay: !paused,
    private: rest.private === true,
  })

/** Shows the player with what another device played. */
export async function continueVideo(handoff: Handoff): Promise<Host> {
  const { item_id, position_s, paused } = handoff
  const video = await loadHost()
  video.place('full')
  if (video.itemId === item_id) {
    // It is open already, at another place.
    if (handoff.private) video.setPrivate(true)
    video.controller?.seek(position_s)
    if (paused) video.controller?.pause()
    else video.controller?.play()
  } else openHere(video, handoff)
  router.go(`${playPath(item_id)}?t=${Math.floor(position_s)}`, router.route.id === 'player')
  return video
}

/** `sameProfile`: the queue may be the one that the server has for this page, too. */
export const continueMusic = (handoff: Handoff, sameProfile: boolean, signal?: AbortSignal): Promise<void> =>
  music.continueQueue({
    itemId: handoff.item_id,
    itemIds: handoff.queue_item_ids ?? [handoff.item_id],
    ...(handoff.queue_version && { version: handoff.queue_version }),
    sameProfile,
    positionS: handoff.position_s,
    paused: handoff.paused === true,
    signal,
  })

/** The player of a title that went elsewhere has nothing left to show. */
export function leavePlayer(itemId: string): void {
  const { route, params } = router.match
  if (route.id === 'player' && params.id === itemId && openVideo.itemId !== itemId) router.back()
}
