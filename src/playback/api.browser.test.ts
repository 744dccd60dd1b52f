import { expect, test, vi } from 'vitest'
import { playbackApi } from './api.ts'

test('what must be said when the page is left outlives it', async () => {
  const sent: [string, boolean][] = []
  vi.spyOn(globalThis, 'fetch').mockImplementation(async (input, init) => {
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
