import type { Message } from '#core/api/client.ts'
import type { LiveRequest } from './live-request.ts'

/** Why a request may stand still; each has a text. */
export const requestWaits: readonly string[] = [
  'awaiting_approval',
  'upstream_unavailable',
  'unreleased',
  'search_unconfirmed',
  'downloader_untracked',
  'import_blocked',
  'waiting_release',
  'tier_unverified',
  'uhd_unavailable',
  'uhd_unavailable_hd_available',
]

export const requestPercent = (progress: number): number => Math.min(100, Math.max(0, Math.round(progress * 100)))

export const requestStateKey = ({ state, reason }: LiveRequest): string =>
  `requests.state.${state === 'failed' && reason && requestWaits.includes(reason) ? 'wait_expired' : state}`

/** The state or the percentage, for places without room for more. */
export function requestStatusShort(live: LiveRequest): Message {
  const { state, progress } = live
  if (progress === undefined || (state !== 'downloading' && state !== 'importing'))
    return { key: requestStateKey(live) }
  return { key: `requests.state.${state}Pct`, params: { percent: requestPercent(progress) } }
}

/** What holds the request up, else how far it is and when it will be ready; `when` words that time. */
export function requestStatusText(live: LiveRequest, when: (time: number) => string, now = Date.now()): Message {
  const wait = live.observation?.wait
  if (wait && requestWaits.includes(wait) && live.state !== 'failed' && live.state !== 'declined') {
    return { key: `requests.wait.${wait}` }
  }
  const short = requestStatusShort(live)
  const ready = Date.parse(live.eta ?? '')
  if (!short.params || !(ready > now)) return short
  return { key: `${short.key}Eta`, params: { ...short.params, eta: when(ready) } }
}
