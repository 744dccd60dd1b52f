/*
 * Checks notifications as a reader sees them, with keys already turned into words. Payloads with
 * missing, null or wrongly typed fields must still give whole sentences, a table pins down
 * wording, tone and link for the special cases, and the last test covers grouping by day and the
 * age of an item.
 */
import { beforeAll, expect, it } from 'vitest'
import { hasMessage, i18n } from '#core/i18n/i18n.svelte.ts'
import { describe } from './describe.ts'
import { age, byDay, inWords } from './inbox/wording.ts'
import { kindLabelKey, notificationKinds, updateBlockRules } from './kinds.ts'
import type { NotificationRecord } from './records.ts'

/**
 * The default creation time is empty and so cannot be parsed, which the last test uses as its
 * broken record.
 */
const record = (kind: string, payload: unknown = {}, created_at = '') =>
  ({ id: kind, kind, payload, read: false, created_at }) as NotificationRecord

/**
 * Joins the worded texts with the tone and link of the view, so a case can expect any of them.
 */
function shown(kind: string, payload: unknown) {
  const view = describe(record(kind, payload))
  return { ...inWords(view), tone: view.tone, href: view.href }
}

// Messages must be loaded first, or the texts could not be compared.
beforeAll(() => Promise.all([i18n.ready(), i18n.ensure('notifications')]))

it('every kind has whole texts, whatever its payload holds', () => {
  // Answers every field with an array, a type that no text or number reader accepts.
  const wrong = new Proxy({}, { get: () => [7] })
  // The name constructor is inherited by plain objects, so a careless lookup in a table would find
  // something for it.
  const cases = [
    ...[...notificationKinds, 'constructor'].flatMap((kind) =>
      [{}, null, wrong].map((payload) => shown(kind, payload)),
    ),
    ...updateBlockRules.map((rule) => shown('update.available', { blocked: true, rule })),
  ]
  // Catches a raw key, an unfilled placeholder, the word undefined, and the 7 of a wrongly typed
  // value that leaked into the text.
  expect(cases.filter(({ title, body }) => /notifications\.|[{}7]|undefined/.test(title + (body ?? '')))).toEqual([])
  expect([...notificationKinds, 'other'].map(kindLabelKey).filter((key) => !hasMessage(key))).toEqual([])
})

const starts = (text: string) => expect.stringMatching(new RegExp(`^${text}`))

it.each<[string, object, object]>([
  ['signin.new_device', { device: 5 }, { body: starts('An unrecognised browser or app from \\?'), tone: 'warn' }],
  ['server.address_changed', { passkey_accounts: 3 }, { body: expect.stringContaining('Passkeys of 3 accounts') }],
  [
    'alert.resolved',
    { alert_kind: 'cpu_saturated', reason: 'restart' },
    { title: 'Resolved: CPU is saturated', body: starts('The server restarted'), tone: 'info' },
  ],
  [
    'alert.firing',
    { alert_kind: 'gpu_saturated', reason: 'restart', value: 12.345, threshold: 0.05 },
    { body: '12.3 % busy for a sustained period (limit 0.1 %).', tone: 'bad', href: '/admin?tab=alerts' },
  ],
  [
    'update.available',
    { blocked: true, rule: 'new_rule', service: 'orvan', version: '2' },
    { title: 'Update available, blocked', body: starts('Orvan 2 is held back'), tone: 'warn' },
  ],
  ['update.available', { blocked: 'true' }, { title: 'Update available', body: undefined, tone: 'info' }],
  ['update.started', { blocked: true }, { title: 'Update started', body: undefined, tone: 'info' }],
  ['update.rolled_back', { reason: 'slow' }, { body: 'Reason: slow', tone: 'bad' }],
  ['update.paused', {}, { title: 'New notification', href: undefined }],
  ['request.pending', { requester: 'Tom', title: 'M' }, { body: 'Tom asked for M.' }],
  ['request.pending', { requester: { name: 'Tom' }, title: 'M' }, { body: 'Tom asked for M.' }],
  ['request.available', { ref: 'tmdb:film/1' }, { href: '/discover/title/tmdb%3Afilm%2F1' }],
  ['request.available', { ref: 'mb:1', kind: 'album' }, { body: expect.stringContaining('listen'), href: '/requests' }],
  ['recommendation.received', { item_id: 'a/b?' }, { href: '/film/a%2Fb%3F' }],
  ['recommendation.received', {}, { href: '/recommendations' }],
  ['cleanup.leaving_soon', { item_id: '1', kind: 'episode' }, { href: '/film/1' }],
  ['cleanup.leaving_soon', { item_id: '1', kind: 'album' }, { href: '/album/1' }],
  ['cleanup.leaving_soon', { delete_at: 'soon' }, { body: '? leaves the library on ?.', href: undefined }],
  ['guest.pin_locked', {}, { tone: 'bad', href: undefined }],
])('%s with %j', (kind, payload, expected) => {
  // Only the fields that a case lists are compared.
  expect(shown(kind, payload)).toMatchObject(expected)
})

it('the day begins at local midnight, and "just now" lasts a minute and a half', () => {
  // Half past midnight, local time: 1800 seconds earlier is exactly midnight and still today, 1801
  // is the day before.
  const now = new Date(2030, 4, 10, 0, 30).getTime()
  const ago = (seconds: number) => record('any', {}, new Date(now - seconds * 1000).toISOString())
  const [midnight, before, broken] = [ago(1800), ago(1801), record('any')]
  // The record without a readable date lands in the older group and is not lost.
  expect(byDay([midnight, before, broken], now).map(({ items }) => items)).toEqual([[midnight], [before, broken]])
  // A time 500 seconds ahead, as from a clock that runs differently, also counts as just now.
  expect([ago(-500), ago(80), ago(100), broken].map((item) => age(item, now))).toEqual([
    'just now',
    'just now',
    '1 minute ago',
    '',
  ])
})
