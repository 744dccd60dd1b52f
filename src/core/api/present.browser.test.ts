/*
 * Checks how an `ApiError` gets its catalogue key, for the whole request and for a single field:
 * its own key if a loaded catalogue has it, else by code, else by status.
 */
import { expect, test } from 'vitest'
import { i18n } from '../i18n/i18n.svelte.ts'
import { ApiError } from './errors.ts'
import { errorMessage, fieldErrors } from './present.ts'

// The first row below needs its key in a loaded catalogue, or it would be worded by its code.
await i18n.ready()
await i18n.ensure('server')

const UNKNOWN = 'error.of_a_newer_server'

// `novel` has no row in the code table, so 502 and 0 decide; `constructor` is found on every
// object but is no row of the table's own.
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
