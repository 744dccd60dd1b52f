/* The browser's own full screen shows a video without what lies over it, so there the lines have to be part of it. */

const tracks = new WeakMap<HTMLVideoElement, TextTrack>()

/** A video keeps every track that it was given, so one has to do. */
function trackOf(video: HTMLVideoElement, label: string): TextTrack {
  const track = tracks.get(video) ?? video.addTextTrack('subtitles', label)
  tracks.set(video, track)
  return track
}

/** Tells whether the video is in full screen by itself; answers the undo. */
export function followOwnFullscreen(video: HTMLVideoElement, tell: (isAlone: boolean) => void): () => void {
  const undo = new AbortController()
  const { signal } = undo
  document.addEventListener('fullscreenchange', () => tell(document.fullscreenElement === video), { signal })
  // iPhones have no other full screen, and do not call it by that name.
  video.addEventListener('webkitbeginfullscreen', () => tell(true), { signal })
  video.addEventListener('webkitendfullscreen', () => tell(false), { signal })
  return () => undo.abort()
}

/** The track stays off when somebody turns it off there, in the browser's own menu. */
export function showTrack(video: HTMLVideoElement, label: string): () => void {
  const track = trackOf(video, label)
  track.mode = 'showing'
  return () => {
    track.mode = 'disabled'
  }
}

const LONG_S = 1e6
const escaped = (text: string) => text.replaceAll('&', '&amp;').replaceAll('<', '&lt;')

/** Writes what is said now; answers how to take it out. */
export function writeLines(video: HTMLVideoElement, label: string, text: string): () => void {
  const cue = new VTTCue(0, LONG_S, escaped(text))
  trackOf(video, label).addCue(cue)
  // The library that streams the film clears all tracks when it loads another one.
  return () => cue.track?.removeCue(cue)
}
