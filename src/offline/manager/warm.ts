import { connectivity } from '#core/app/connectivity.svelte.ts'
import { i18n } from '#core/i18n/i18n.svelte.ts'
import { features } from '#core/shell/features.ts'
import type { DownloadRecord } from '../records.ts'

const screens = (...routes: (keyof typeof features.screens)[]) => routes.map((route) => features.screens[route]())

/** Loads once, and again at the next call when that failed. */
function once(load: () => unknown[]): () => void {
  let loaded = false
  return () => {
    if (loaded || !connectivity.online) return
    loaded = true
    Promise.all(load()).catch(() => {
      loaded = false
    })
  }
}

const warm = once(() => [
  ...screens('home', 'libraryFilms', 'film', 'search', 'trip', 'player'),
  features.offlineShelf(),
  features.downloadsScreen(),
  features.miniPlayer(),
  i18n.ensure('screens', 'player', 'home', 'browse', 'search', 'discover'),
])

const warmMusic = once(() => [
  ...screens('nowPlaying'),
  features.musicEngine(),
  features.musicHost(),
  i18n.ensure('music', 'screens', 'server'),
])

/** What shows and plays these downloads has to be in the page before the network goes. */
export function warmFor(records: readonly DownloadRecord[]): void {
  if (records.length > 0) warm()
  if (records.some(({ kind }) => kind === 'track')) warmMusic()
}
