import type { ItemRequest, MediaRequest, RequestState } from './records.ts'

/** How far a request is, as every place that shows one reads it. */
export interface LiveRequest extends Omit<ItemRequest, 'status'> {
  state: RequestState
}

type Details = Omit<LiveRequest, 'state'>

const live = (state: RequestState, { id, eta, reason, progress, observation }: Details): LiveRequest => ({
  state,
  ...(id && { id }),
  ...(eta && { eta }),
  ...(reason && { reason }),
  ...(progress !== undefined && { progress }),
  ...(observation && { observation }),
})

export const liveRequestFromItem = (request: ItemRequest | undefined): LiveRequest | undefined =>
  request && live(request.status, request)

export const liveRequestFromRecord = (
  request: Pick<MediaRequest, 'id' | 'state'> & Partial<MediaRequest>,
): LiveRequest => live(request.state, request)

/** The way of a request into the library. */
export const requestStates: readonly RequestState[] = [
  'requested',
  'approved',
  'searching',
  'downloading',
  'importing',
  'available',
]

/** Something may still come of it by itself. */
export const isRequestActive = (state: RequestState): boolean => !['available', 'declined', 'failed'].includes(state)
