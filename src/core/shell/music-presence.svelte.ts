import { local } from '../plain/storage.ts'

const MUSIC_KEY = 'orvan.music'
const MUSIC_ROUTES = ['libraryMusic', 'album', 'artist', 'nowPlaying']

class MusicPresence {
  /** The music queue is not empty; set by the music state. */
  on = $state(false)
}

export const musicPresence = new MusicPresence()

/** Remembers that music is used on this device, so that its bar is ready on every screen. */
export const setMusicFlag = (used: boolean): void => local.set(MUSIC_KEY, used ? '1' : null)

export const wantsMusicHost = (routeId: string): boolean =>
  MUSIC_ROUTES.includes(routeId) || local.get(MUSIC_KEY) !== null
