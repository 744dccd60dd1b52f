import { type ApiClient, call, createPageClient } from '#core/api/client.ts'
import { ApiError } from '#core/api/errors.ts'
import { hub } from '#core/hub/hub.svelte.ts'
import type { HubMessage } from '#core/hub/messages.ts'
import { createPoller } from '#core/plain/poller.ts'
import type { RequestsExchanges } from '../exchanges.ts'
import { isRequestActive } from '../live-request.ts'
import { parseRequestRemoval, parseRequestUpdate, requestPollMs } from '../watch-requests.ts'

/** The server has no requests for this viewer; any other failure says nothing about that. */
const REFUSALS = [403, 404, 409, 501]
const MOST_REMEMBERED = 256

/** Tells the messages that can change the count from those that only report progress. */
function createNewsFilter(): (message: HubMessage) => boolean {
  const buckets = new Map<string, 'approval' | boolean>()
  return (message) => {
    if (message.type === 'hello') {
      buckets.clear()
      return true
    }
    if (message.type === 'request.removed') {
      buckets.delete(parseRequestRemoval(message) ?? '')
      return true
    }
    const update = parseRequestUpdate(message)
    if (!update) return false
    const bucket = update.can_decide ? 'approval' : isRequestActive(update.state)
    if (buckets.get(update.id) === bucket) return false
    if (buckets.size >= MOST_REMEMBERED) buckets.clear()
    buckets.set(update.id, bucket)
    return true
  }
}

/** Reports how many requests are under way or wait for a decision, and nothing where there is no entry to show. */
export function watchRequestCount(onCount: (count: number | undefined) => void): () => void {
  // The poller asks again by itself; the shared client would do so too.
  const client = createPageClient<ApiClient<RequestsExchanges>>(false)
  const stopped = new AbortController()
  const { signal } = stopped
  let stale = false

  async function run(): Promise<void> {
    try {
      do {
        stale = false
        const { visible, active, approvals } = await call(client.GET('/requests/count', { signal }))
        if (signal.aborted) return
        onCount(visible ? active + approvals : undefined)
      } while (stale)
    } catch (error) {
      if (!signal.aborted && error instanceof ApiError && REFUSALS.includes(error.status)) onCount(undefined)
      throw error
    }
  }

  const poller = createPoller({ run, intervalMs: requestPollMs })
  const isNews = createNewsFilter()
  const stopListening = hub.listen((message) => {
    if (!isNews(message)) return
    // A poller that is reading ignores the call; that reading then sees the mark.
    stale = true
    poller.refresh()
  })
  poller.start()

  return () => {
    stopListening()
    poller.stop()
    stopped.abort()
  }
}
