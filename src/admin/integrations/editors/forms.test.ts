/*
 * Pins down the form logic of the editors: how keys and contacts are recognised by shape, and
 * which fields reach the body of a service or mail request. The body tests build a form from saved
 * settings, vary the secret or the provider, and compare the whole body, so a surplus field fails
 * as well.
 */
import { expect, test } from 'vitest'
import { isMusicContact, isPushSubject, tmdbKeyKind } from './formats.ts'
import { mailBody, mailForm } from './mail-form.ts'
import { serviceBody, serviceForm } from './service-form.ts'

test.each([
  [' ', undefined],
  [` ${'aB'.repeat(16)} `, 'v3'],
  ['a'.repeat(33), 'unknown'],
  ['eyJ whatever', 'v4'],
])('the TMDB key "%s" is of the kind %s', (key, kind) => {
  expect(tmdbKeyKind(key)).toBe(kind)
})

test.each([
  [' ', true, true],
  ['https://a', true, true],
  ['http://a.b', false, false],
  ['mailto:nobody', false, false],
  ['mailto:a@b', true, false],
  ['a@b.c', false, true],
])('"%s" is a push subject: %s, a music contact: %s', (text, push, music) => {
  expect([isPushSubject(text), isMusicContact(text)]).toEqual([push, music])
})

test('a stored credential is left out of the body until it is replaced', () => {
  const saved = { mode: 'existing', url: 'http://a', api_key_set: false, password_set: true } as const
  const form = serviceForm('download_client', saved)
  const body = (value: string, replacing: boolean) =>
    serviceBody('download_client', { ...form, secret: { value, replacing } }, saved)
  const kept = { mode: 'existing', url: 'http://a', username: '' }
  // Only a replacement with text is sent: `x` without `replacing` and an empty replacement both
  // leave the password out, while ` x` goes out with its blank.
  expect([body('x', false), body('', true), body(' x', true)]).toEqual([kept, kept, { ...kept, password: ' x' }])
})

test('a mail body holds the fields of its provider alone', () => {
  const saved = { provider: 'smtp', host: 'h', domain: 'd', secret_set: true } as const
  // `25x` is no number, so the port must come out as null.
  const form = { ...mailForm(saved), port: '25x', secret: { value: 's', replacing: false } }
  const sender = { sender_name: '', sender_address: '', reply_to: '' }
  expect(mailBody(form, saved)).toEqual({
    ...sender,
    provider: 'smtp',
    host: 'h',
    port: null,
    security: 'starttls',
    username: '',
  })
  // The same typed secret is sent now: the stored one belongs to `smtp`, so for `mailgun` nothing
  // counts as stored.
  expect(mailBody({ ...form, provider: 'mailgun' }, saved)).toEqual({
    ...sender,
    provider: 'mailgun',
    domain: 'd',
    api_key: 's',
  })
  expect(mailForm({ provider: 'none', secret_set: false }).provider).toBe('resend')
})
