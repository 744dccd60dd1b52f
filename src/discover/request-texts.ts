import { ApiError, hasCode, type Message } from '#core/api/errors.ts'
import { readTime } from '#core/plain/read-time.ts'
import type { LiveRequest } from './live-request.ts'
import type { RequestQuota } from './records.ts'
import { requestWaits } from './request-status.ts'

const failures = ['download_failed', 'backend_failed', 'import_failed', 'library_removed', 'removed']

const requestBackendLabels: Record<string, string> = {
  seerr: 'Seerr',
  radarr: 'Radarr',
  sonarr: 'Sonarr',
  lidarr: 'Lidarr',
}

/** Why a request was declined or failed; nothing when nobody said. */
export function requestReasonText({ state, reason, observation }: LiveRequest): Message | undefined {
  if (!reason || (state !== 'declined' && state !== 'failed')) return
  if (state === 'failed') {
    if (reason === 'search_timeout') return searchTimeout(observation)
    if (failures.includes(reason)) return { key: `requests.reason.${reason}` }
    // A wait that ran out; a blocked import has no end of its own to tell of.
    if (requestWaits.includes(reason) && reason !== 'import_blocked') return { key: `requests.expired.${reason}` }
  }
  return { key: 'requests.reason', params: { reason } }
}

function searchTimeout({ last_search_at, backend = '' }: LiveRequest['observation'] = {}): Message {
  if (!last_search_at) return { key: 'requests.reason.search_unverified' }
  return Object.hasOwn(requestBackendLabels, backend)
    ? { key: 'requests.reason.search_timeout_backend', params: { backend: requestBackendLabels[backend] } }
    : { key: 'requests.reason.search_timeout' }
}

const refusals = [
  'kids_cannot_request',
  'request_not_allowed',
  'already_in_library',
  'already_requested',
  'requests_unavailable',
  'request_not_pending',
  'request_not_failed',
  'not_found',
  'forbidden',
]

/** Why something about a request did not work. `date` words a time; the quota is that of the rule that applied. */
export function requestErrorText(error: unknown, date: (time: number) => string, quota?: RequestQuota): Message {
  if (!(error instanceof ApiError) || error.status === 0) return { key: 'requests.error.network' }
  if (error.code !== 'request_quota_exceeded') {
    return { key: `requests.error.${refusals.includes(error.code) ? error.code : 'generic'}` }
  }
  const { limit, resets_at = quota?.resets_at } = error.params
  const params = { limit: typeof limit === 'number' ? limit : (quota?.limit ?? 0) }
  const time = typeof resets_at === 'string' ? readTime(resets_at) : undefined
  return time === undefined
    ? { key: 'requests.error.request_quota_exceeded.nodate', params }
    : { key: 'requests.error.request_quota_exceeded', params: { ...params, date: date(time) } }
}

/** The server has the title or the request already, so the page is behind. */
export const isDuplicateRequest = (error: unknown): boolean => hasCode(error, 'already_requested', 'already_in_library')
