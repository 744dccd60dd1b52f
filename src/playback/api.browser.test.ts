/*
 * Checks what `playbackApi` sends when a page is left, and when another tab has switched the
 * profile. The first test catches requests at `fetch` to see their `keepalive`; the second
 * compares the calls and bodies before and after the switch.
 */
import { expect, test, vi } from 'vitest'
import { answerApi } from '#core/testing/api.ts'
import { watchAs } from '#core/testing/viewer.ts'
import { playbackApi } from './api.ts'

test('what must be said when the page is left outlives it', async () => {
  const sent: [string, boolean][] = []
  vi.spyOn(globalThis, 'fetch').mockImplementation(async (input, init) => {
    // Building a `Request` handles either form of arguments, and gives `keepalive` its default of
    // false where none was passed.
    const request = new Request(input, init)
    sent.push([`${request.method} ${new URL(request.url).pathname}`, request.keepalive])
    return new Response(null, { status: 204 })
  })
  const playback = playbackApi()
  const progress = { session_id: 's', position_s: 1, duration_s: 2, paused: true }
  await playback.progress('a/b', progress, true)
  await playback.stop('a/b', { session_id: 's' }, true)
  await playback.progress('a/b', progress)
  expect(sent).toEqual([
    ['PUT /api/v1/playback/a%2Fb/progress', true],
    ['POST /api/v1/playback/a%2Fb/stop', true],
    ['PUT /api/v1/playback/a%2Fb/progress', false],
  ])
})

test('what plays on in a tab whose profile another tab has left is not told as the other one’s', async () => {
  const sent = answerApi({ 'PUT /playback/salt/progress': undefined, 'POST /playback/salt/stop': undefined })
  watchAs({}, { id: 'ann' })
  const place = { session_id: 's', position_s: 60, at: new Date(0).toISOString() }
  const tell = async () => {
    const heard = await playbackApi().progress('salt', { ...place, duration_s: 600, paused: false })
    await playbackApi().stop('salt', place)
    return heard !== false
  }
  expect(await tell()).toBe(true)
  // Plays the part of the other tab: only the storage changes, while the viewer of this tab is not
  // told.
  localStorage.setItem('orvan.offline.profile', '"ben"')
  expect(await tell()).toBe(false)
  // The second round adds just one call: its progress is never sent, and its stop names the
  // session without a position.
  expect(sent.map(({ call, body }) => [call, 'position_s' in (body as object)])).toEqual([
    ['PUT /playback/salt/progress', true],
    ['POST /playback/salt/stop', true],
    ['POST /playback/salt/stop', false],
  ])
})
