/*
 * Saves a mini player, changes who watches or where the page stands, and expects it back only for
 * the same account and profile at the same address. A new session of the same account does not
 * count as a change.
 */
import { beforeEach, expect, test } from 'vitest'
import { watchAs } from '#core/testing/viewer.ts'
import { saveReloadState, takeReloadState, type VideoPlayback } from './reload.ts'

const start = location.href
const film: VideoPlayback = { kind: 'mini', itemId: 'salt', position: 60, private: true }

beforeEach(() => {
  history.replaceState(null, '', start)
  watchAs({ id: 'ann', session_id: '1' }, { id: 'ann' })
})

test.each([
  ['the same person', () => watchAs({ id: 'ann', session_id: '2' }, { id: 'ann' }), film],
  ['another profile', () => watchAs({ id: 'ann', session_id: '1' }, { id: 'kid' }), undefined],
  ['another account', () => watchAs({ id: 'ben', session_id: '3' }, { id: 'ann' }), undefined],
  ['another address', () => history.replaceState(null, '', '/elsewhere'), undefined],
])('what played before a reload comes back for %s only as it should', (_, happens, expected) => {
  saveReloadState(film)
  happens()
  const taken = takeReloadState(true)
  if (expected) expect(taken).toMatchObject(expected)
  else expect(taken).toBeUndefined()
  // Taking removes the record before comparing it, so a refused one is gone too.
  expect(takeReloadState(true)).toBeUndefined()
})
