/*
 * Feeds fixed inputs to the sign-in checks and compares message keys and params, so no catalogue
 * has to be loaded. Tables cover addresses and failed calls, single tests the rest.
 */
import { expect, test } from 'vitest'
import { ApiError, type FieldError } from '#core/api/errors.ts'
import { authErrorMessage, checkEmail, checkNewPassword, isBadToken, stripSpaces } from './checks.ts'

test.each([
  [' a@b.ru ', undefined],
  ['', 'auth.error.emailRequired'],
  ['  ', 'auth.error.emailRequired'],
  ['anna@example', 'auth.error.emailInvalid'],
  ['an na@example.org', 'auth.error.emailInvalid'],
  ['anna@@example.org', 'auth.error.emailInvalid'],
  ['@example.org', 'auth.error.emailInvalid'],
  ['anna@example.', 'auth.error.emailInvalid'],
])('the address "%s" gives %s', (value, key) => expect(checkEmail(value)?.key).toBe(key))

test('a short password is told before a wrong repetition', () => {
  // Seven characters and a different repetition break both rules, yet only the length is reported.
  expect(checkNewPassword('1234567', 'x')).toEqual({ password: { key: 'auth.error.passwordShort' } })
  // Eight characters are just enough, so here the repetition is what fails.
  expect(checkNewPassword('12345678', '12345679')).toEqual({ again: { key: 'auth.error.passwordMismatch' } })
  expect(checkNewPassword('12345678', '12345678')).toEqual({})
})

test('pasted codes lose white space and keep hyphens', () => expect(stripSpaces(' ab-\tcd\n ef ')).toBe('ab-cdef'))

/**
 * The message key stays empty because the checks go by status, code, params and fields.
 */
const refused = (status: number, code: string, params = {}, fields: FieldError[] = []) =>
  new ApiError({ status, code, messageKey: '', params, fields })

// A 429 wins over its code, so `device_limit` reads as a rate limit there. A wait of 0 is kept and
// not replaced by the default of 30, and the boolean `own` is left out of the params.
test.each([
  [new Error('lost'), { key: 'error.network' }],
  [refused(0, 'network'), { key: 'error.network' }],
  [refused(429, 'device_limit', { retry_after_s: 0 }), { key: 'error.rate_limited', params: { retry_after_s: 0 } }],
  [refused(429, 'rate_limited'), { key: 'error.rate_limited', params: { retry_after_s: 30 } }],
  [refused(503, 'mail_not_configured'), { key: 'auth.error.mail' }],
  [refused(409, 'device_limit', { limit: 3, own: true }), { key: 'error.device_limit', params: { limit: 3 } }],
  [refused(500, 'internal'), { key: 'auth.error.generic' }],
])('%s reads %j', (error, message) => expect(authErrorMessage(error)).toEqual(message))

test('only a refused token is a dead link', () => {
  const on = (field: string) => refused(422, 'validation_failed', {}, [{ field, code: 'invalid' }])
  // Status and code are the same for both fields, so the field alone decides.
  expect([isBadToken(on('/token')), isBadToken(on('/password')), isBadToken(new Error())]).toEqual([true, false, false])
})
