/*
 * Checks, row by row, which tone and message key a connection test or a hardware check ends up
 * with.
 */
import { expect, test } from 'vitest'
import { i18n } from '#core/i18n/i18n.svelte.ts'
import { checkResultView, hardwareCheckView } from './check-view.ts'

await i18n.ready()
await i18n.ensure('server')

// The rows show that a known reason outweighs `ok`: known_bad is bad even when the connection
// worked. The last row has an unknown reason and an unknown message key, and falls back to the
// general failure text.
test.each([
  [{ ok: true, reason: 'version_unknown' }, 'ok', 'setup.test.ok'],
  [{ ok: true, reason: 'untested_version' }, 'warn', 'compat.untested'],
  [{ ok: true, reason: 'known_bad' }, 'bad', 'compat.known_bad'],
  [{ ok: false, reason: 'unauthorized' }, 'bad', 'setup.test.unauthorized'],
  [{ ok: false, reason: 'novel', message_key: 'error.of_a_newer_server' }, 'bad', 'setup.test.failed'],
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
