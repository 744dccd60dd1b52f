/*
 * Checks when a saved playback survives a reload and what is left of it. Each case saves a record,
 * changes the viewer, the address or the clock, and takes the record back. Time is faked, so ages
 * are exact to the millisecond.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { router } from '#core/app/router.svelte.ts'
import { watchAs } from '#core/testing/viewer.ts'
import { type MusicPlayback, saveReloadState, takeReloadState, type VideoPlayback } from './reload-state.ts'

const start = location.href
const film: VideoPlayback = { kind: 'video', itemId: 'salt', position: 60, private: true, playing: false }
const mini: VideoPlayback = { ...film, kind: 'mini' }
const music: MusicPlayback = { kind: 'music', itemId: 'song', entryId: 'e1', position: 60, playing: true }

beforeEach(() => {
  vi.useFakeTimers()
  history.replaceState(null, '', start)
  watchAs({ id: 'ann', session_id: '1' }, { id: 'ann' })
})
afterEach(() => void vi.useRealTimers())

/**
 * The limits are exclusive: exactly one minute already drops the position, exactly thirty already
 * drop the mini player and music. The full player has no such limit, so a film returns even after
 * 1440.
 */
const wait = (minutes: number) => () => vi.setSystemTime(Date.now() + minutes * 60_000)
const loadElsewhere = () => vi.spyOn(router, 'landing', 'get').mockReturnValue('/elsewhere')

test.each([
  ['for the same person', mini, () => watchAs({ id: 'ann', session_id: '2' }, { id: 'ann' }), mini],
  ['not for another profile', mini, () => watchAs({ id: 'ann', session_id: '1' }, { id: 'kid' }), undefined],
  ['not for another account', mini, () => watchAs({ id: 'ben', session_id: '3' }, { id: 'ann' }), undefined],
  ['not at another address', mini, () => history.replaceState(null, '', '/elsewhere'), undefined],
  ['a minute later where the server has it', mini, wait(1), { ...mini, position: undefined }],
  ['the next day as privately as before', film, wait(1440), { ...film, position: undefined }],
  ['not half an hour later beside another screen', mini, wait(30), undefined],
  ['nor as music', music, wait(30), undefined],
])('what played before a reload comes back %s', (_, saved, happens, expected) => {
  // The overloads want a literal, and a record is only handed to the side that asks for its kind.
  const take = () => (saved.kind === 'video' ? takeReloadState(false) : takeReloadState(true))
  saveReloadState(saved)
  happens()
  const taken = take()
  if (expected) expect(taken).toMatchObject(expected)
  else expect(taken).toBeUndefined()
  // The first take removes the record even when it refuses to return it.
  expect(take()).toBeUndefined()
})

test('a film is forgotten as soon as its tab loads another address', () => {
  saveReloadState(film)
  const landing = loadElsewhere()
  // The landing address is compared before the kind, so even the background's question clears a
  // film; with the landing restored, nothing is left.
  expect(takeReloadState(true)).toBeUndefined()
  landing.mockRestore()
  expect(takeReloadState(false)).toBeUndefined()
})

test('a film waits while somebody signs in or chooses a profile', () => {
  saveReloadState(film)
  history.replaceState(null, '', '/who')
  // The landing address is still the old one here, so the background passes the film by without
  // removing it.
  expect(takeReloadState(true)).toBeUndefined()
  history.replaceState(null, '', start)
  expect(takeReloadState(false)).toMatchObject(film)
})
