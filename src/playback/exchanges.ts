/*
 * Types alone, with nothing at run time: each path of the server leads to its method, and that to
 * the path's parameters, the body and the answer. Only a start answers with something, the plan.
 */
import type { PlaybackPlan, PlaybackProgress, PlaybackStartRequest, PlaybackStop, RememberedTracks } from './records.ts'

export interface PlaybackExchanges {
  '/playback/{item_id}/start': {
    post: { path: { item_id: string }; body: PlaybackStartRequest; answer: PlaybackPlan }
  }
  '/playback/{item_id}/progress': {
    put: { path: { item_id: string }; body: PlaybackProgress; answer: undefined }
  }
  /** May come twice for one session. */
  '/playback/{item_id}/stop': {
    post: { path: { item_id: string }; body: PlaybackStop; answer: undefined }
  }
  '/items/{item_id}/tracks': {
    put: { path: { item_id: string }; body: RememberedTracks; answer: undefined }
  }
}
