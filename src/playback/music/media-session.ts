/*
 * Connects the player with the system's media controls in both directions. Button presses come in
 * through the handlers given to `mediaSessionActions`, whose returned function unbinds them;
 * metadata, playback state and position go out through the other functions. Where the browser has
 * no media session, all of this quietly does nothing, so callers need not ask first.
 */
import { imageUrl } from '#core/ui/images.ts'
import { artistNames } from './media-title.ts'
import type { QueueEntry } from './records.ts'

/** The operating system's media controls, where the browser reaches them. */
const platform = (): MediaSession | undefined => ('mediaSession' in navigator ? navigator.mediaSession : undefined)

const ARTWORK_WIDTHS = [128, 240, 480, 640]
const SKIP_S = 10

export interface MediaSessionHandlers {
  play(): void
  pause(): void
  previous(): void
  next(): void
  stop(): void
  seekTo(seconds: number): void
  /** Backwards when negative. */
  seekBy(seconds: number): void
}

/** Binds the system's buttons; answers their release. */
export function mediaSessionActions(handlers: MediaSessionHandlers): () => void {
  const actions: Partial<Record<MediaSessionAction, MediaSessionActionHandler>> = {
    play: () => handlers.play(),
    pause: () => handlers.pause(),
    previoustrack: () => handlers.previous(),
    nexttrack: () => handlers.next(),
    stop: () => handlers.stop(),
    // The type check lets 0 through, which a plain truth test would drop.
    seekto: ({ seekTime }) => typeof seekTime === 'number' && handlers.seekTo(seekTime),
    // A missing offset, and also one of 0, becomes 10 seconds; the minus sign makes it a step
    // back.
    seekbackward: ({ seekOffset }) => handlers.seekBy(-(seekOffset || SKIP_S)),
    seekforward: ({ seekOffset }) => handlers.seekBy(seekOffset || SKIP_S),
  }
  const bind = (bound: boolean) => {
    for (const [action, handler] of Object.entries(actions)) {
      // Caught for each action on its own, so that one refusal does not keep the rest from being
      // bound.
      try {
        platform()?.setActionHandler(action as MediaSessionAction, bound ? handler : null)
      } catch {
        // A browser refuses the actions it does not know.
      }
    }
  }
  bind(true)
  return () => {
    bind(false)
    // Without arguments this clears the title and cover too, so nothing stale stays on show after
    // release.
    mediaSessionMetadata()
  }
}

export interface MediaSessionTitle {
  title: string
  artist?: string | undefined
  album?: string | undefined
  image?: string | undefined
}

export function mediaSessionMetadata(shown?: MediaSessionTitle): void {
  const session = platform()
  if (!session) return
  // Some browsers may have the session but not the metadata class; constructing it would throw
  // there.
  if (!shown || !('MediaMetadata' in globalThis)) {
    session.metadata = null
    return
  }
  const { title, artist = '', album = '', image } = shown
  // The same picture is offered in four widths, so that the system can choose one that fits.
  const artwork = image
    ? ARTWORK_WIDTHS.map((width) => ({ src: imageUrl(image, width), sizes: `${width}x${width}` }))
    : []
  session.metadata = new MediaMetadata({ title, artist, album, artwork })
}

export const mediaSessionTrack = (entry?: QueueEntry): void =>
  mediaSessionMetadata(
    entry && {
      title: entry.item.name,
      artist: artistNames(entry.item),
      album: entry.item.album_name,
      image: entry.item.image?.ref,
    },
  )

export function mediaSessionState(state: MediaSessionPlaybackState): void {
  const session = platform()
  if (session) session.playbackState = state
}

export function mediaSessionPosition(duration: number, position: number, playbackRate = 1): void {
  // The duration is NaN before an element knows it and can be infinite for a stream; neither makes
  // a timeline.
  if (!Number.isFinite(duration) || duration <= 0) return
  try {
    // The platform rejects positions outside the track, so 61 of 60 seconds is passed as 60 and a
    // negative one as 0.
    platform()?.setPositionState({ duration, position: Math.min(Math.max(0, position), duration), playbackRate })
  } catch {
    // Only decoration: the system then shows no timeline.
  }
}
