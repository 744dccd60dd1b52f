import { sample } from './library.ts'
import type { Place } from './place.ts'

export const playback: Place[] = [
  { name: 'subtitles', at: '/settings/subtitles' },
  { name: 'now-playing', at: '/now-playing' },
  { name: 'player', at: async ({ ask }) => `/play/${await sample(ask, 'movies')}` },
]
