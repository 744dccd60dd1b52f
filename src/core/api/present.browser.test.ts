import { expect, test } from 'vitest'
import { i18n } from '../i18n/i18n.svelte.ts'
import { ApiError } from './errors.ts'
import { checkResultView, errorMessage, fieldErrors, hardwareCheckView } from './present.ts'

await i18n.ready()
await i18n.ensure('server')

const UNKNOWN = 'error.of_a_newer_server'

test.each([
  ['its own text where there is one', 409, 'conflict', 'error.last_sign_in_method', 'error.last_sign_in_method'],
  ['its code otherwise', 403, 'forbidden', UNKNOWN, 'error.forbidden'],
  ['the status of a broken server', 502, 'novel', UNKNOWN, 'error.internal'],
  ['the status of no answer', 0, 'novel', UNKNOWN, 'error.network'],
  ['no row that every object has', 400, 'constructor', UNKNOWN, 'error.unexpected_response'],
])('a refusal is worded by %s', (_, status, code, messageKey, key) => {
  expect(errorMessage(new ApiError({ status, code, messageKey })).key).toBe(key)
})

test('a code means something else for a field than for the whole request', () => {
  const fields = [{ field: '/path', code: 'not_found', message_key: UNKNOWN, params: { local: true } }]
  const error = new ApiError({ status: 404, code: 'not_found', messageKey: UNKNOWN, fields })
  expect(errorMessage(error).key).toBe('error.not_found')
  expect(fieldErrors(error)).toEqual({ '/path': { key: 'error.field.path_not_found', params: { local: 'true' } } })
})

test.each([
  [{ ok: true, reason: 'version_unknown' }, 'ok', 'setup.test.ok'],
  [{ ok: true, reason: 'untested_version' }, 'warn', 'compat.untested'],
  [{ ok: true, reason: 'known_bad' }, 'bad', 'compat.known_bad'],
  [{ ok: false, reason: 'unauthorized' }, 'bad', 'setup.test.unauthorized'],
  [{ ok: false, reason: 'novel', message_key: UNKNOWN }, 'bad', 'setup.test.failed'],
])('the connection test %j is %s', (check, tone, key) => {
  expect(checkResultView(check)).toMatchObject({ tone, detail: { key } })
})

test.each([
  ['usable', true, 'ok'],
  ['unverified', false, 'warn'],
  ['not_reachable', false, 'bad'],
] as const)('hardware that is %s', (status, ok, tone) => {
  expect(hardwareCheckView({ status })).toMatchObject({ ok, tone })
})
