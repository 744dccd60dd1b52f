import type { LibraryItem } from '../records.ts'

/** What a command puts into the music queue. */
export interface QueueSource {
  type: 'album' | 'artist' | 'track'
  id: string
}

/** The commands of the music player. They reject when nothing came of them. */
export interface Music {
  play(source: QueueSource, options: { shuffle: boolean; startItemId?: string | undefined }): Promise<void>
  addNext(source: QueueSource): Promise<void>
  addToEnd(source: QueueSource): Promise<void>
}

/** What the player does on this device. */
export interface MusicState {
  readonly active: boolean
  readonly bar: boolean
  readonly current: { id: string; item: LibraryItem } | undefined
}

/** Loaded with the first command. This build has none, so every command fails. */
const player = (): Promise<Music> => Promise.reject(new Error('there is no music player in this build'))

export const music: Music = {
  play: async (source, options) => (await player()).play(source, options),
  addNext: async (source) => (await player()).addNext(source),
  addToEnd: async (source) => (await player()).addToEnd(source),
}

export const musicState: MusicState = { active: false, bar: false, current: undefined }
