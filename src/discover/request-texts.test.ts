/*
 * Checks which text explains a declined or failed request, and which one explains an error from
 * the API. Both functions return keys with parameters, so no translations are needed.
 */
import { expect, test } from 'vitest'
import { ApiError } from '#core/api/errors.ts'
import type { LiveRequest } from './live-request.ts'
import { requestErrorText, requestReasonText } from './request-texts.ts'

// The backend `toString` exists on every plain object, so it would pass for a known one if
// inherited names counted. An approver's words are shown as written, even when they match a
// failure code.
test.each<[string, Partial<LiveRequest>, string | undefined]>([
  ['a wait that ran out', { reason: 'unreleased' }, 'expired.unreleased'],
  ['a wait without an end of its own', { reason: 'import_blocked' }, 'reason'],
  ['a search nobody confirmed', { reason: 'search_timeout' }, 'reason.search_unverified'],
  [
    'a search of a known backend',
    { reason: 'search_timeout', observation: { last_search_at: '2026-05-01', backend: 'sonarr' } },
    'reason.search_timeout_backend',
  ],
  [
    'a search of another one',
    { reason: 'search_timeout', observation: { last_search_at: '2026-05-01', backend: 'toString' } },
    'reason.search_timeout',
  ],
  ['the words of an approver', { state: 'declined', reason: 'download_failed' }, 'reason'],
  ['no words', { state: 'declined', reason: '' }, undefined],
  ['a request on its way', { state: 'searching', reason: 'removed' }, undefined],
])('%s', (_, live, key) => {
  expect(requestReasonText({ state: 'failed', ...live })?.key).toBe(key && `requests.${key}`)
})

test('refusals are told apart', () => {
  // The quota passed along only fills gaps: a limit of 3 in the error wins over its 5, while its
  // reset date is used when the error has none.
  const text = (code: string, params = {}, status = 409) =>
    requestErrorText(new ApiError({ status, code, messageKey: '', params }), (time) => new Date(time).toISOString(), {
      limit: 5,
      used: 5,
      resets_at: '2026-06-01T00:00:00Z',
    })
  expect(text('network', {}, 0).key).toBe('requests.error.network')
  expect(text('conflict').key).toBe('requests.error.generic')
  expect(text('already_requested').key).toBe('requests.error.already_requested')
  expect(text('request_quota_exceeded', { limit: 3 })).toEqual({
    key: 'requests.error.request_quota_exceeded',
    params: { limit: 3, date: '2026-06-01T00:00:00.000Z' },
  })
  // A date that is present but unreadable is not replaced by the quota's, because a default
  // applies only to undefined.
  for (const resets_at of ['', 'soon']) {
    expect(text('request_quota_exceeded', { resets_at }).key).toBe('requests.error.request_quota_exceeded.nodate')
  }
})
