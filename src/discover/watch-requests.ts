import { hub } from '#core/hub/hub.svelte.ts'
import type { HubMessage } from '#core/hub/messages.ts'
import type { MediaRequest } from './records.ts'

export const requestPollMs = 30_000

/** A request as the hub pushes it. */
export type RequestUpdate = Pick<MediaRequest, 'id' | 'ref' | 'state'> & Partial<MediaRequest>

export function parseRequestUpdate({ type, data }: HubMessage): RequestUpdate | undefined {
  const named = [data?.id, data?.ref, data?.state].every((value) => typeof value === 'string')
  return type === 'request.update' && named ? (data as unknown as RequestUpdate) : undefined
}

/** The id of a request that no longer exists. */
export const parseRequestRemoval = ({ type, data }: HubMessage): string | undefined =>
  type === 'request.removed' && typeof data?.id === 'string' ? data.id : undefined

interface Watcher {
  onRequest: (update: RequestUpdate) => void
  onRemoved: (id: string) => void
  /** Reads again what is shown; a failure waits for the next time. */
  refresh: () => Promise<unknown> | undefined
  /** Something shown can still change. */
  open: () => boolean
}

/** Follows requests live, and by asking now and then in case the hub is gone; answers how to stop. */
export function watchRequests({ onRequest, onRemoved, refresh, open }: Watcher): () => void {
  const again = () => void refresh()?.catch(() => {})
  const stops = [
    hub.listen((message) => {
      const update = parseRequestUpdate(message)
      if (update) onRequest(update)
      const removed = parseRequestRemoval(message)
      if (removed) onRemoved(removed)
    }),
    hub.onHello(again),
  ]
  const timer = setInterval(() => {
    if (document.visibilityState !== 'hidden' && open()) again()
  }, requestPollMs)
  return () => {
    clearInterval(timer)
    for (const stop of stops) stop()
  }
}
