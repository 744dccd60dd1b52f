import type { MusicQueue, QueuePatch, QueueReplace, QueueSource, TrackLyrics } from './records.ts'

/** The version a change was made for, as plain digits; the change is unconditional without it. */
interface ForVersion {
  'If-Match'?: string
}

/** Another version in the meantime: 409 or 412. */
export interface MusicExchanges {
  '/music/queue': {
    get: { answer: MusicQueue }
    put: { headers: ForVersion; body: QueueReplace; answer: MusicQueue }
    delete: { headers: ForVersion; answer: MusicQueue }
    /** Position and settings: never for a version. */
    patch: { body: QueuePatch; answer: Pick<MusicQueue, 'version'> }
  }
  /** Withdraws the offer to go on; the queue stays. */
  '/music/queue/now-playing': { delete: { headers: ForVersion; answer: MusicQueue } }
  '/music/queue/items': {
    post: { headers: ForVersion; body: { source: QueueSource; where: 'next' | 'end' }; answer: MusicQueue }
  }
  '/music/queue/items/{entry_id}': {
    patch: { path: { entry_id: string }; headers: ForVersion; body: { to_index: number }; answer: MusicQueue }
    delete: { path: { entry_id: string }; headers: ForVersion; answer: MusicQueue }
  }
  /** 404: the track has none. */
  '/music/tracks/{item_id}/lyrics': { get: { path: { item_id: string }; answer: TrackLyrics } }
}
