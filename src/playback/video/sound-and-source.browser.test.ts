/*
 * Opens films through the shared `host` in a browser and checks two effects outside the engine:
 * which server the media element loads from, and whether the music player gives up its sound. The
 * host is closed after each test, so no film carries over into the next.
 */
import { afterEach, expect, test, vi } from 'vitest'
import { userEvent } from 'vitest/browser'
import { serverBase } from '#core/app/server.ts'
import { answerApi } from '#core/testing/api.ts'
import { aPlan } from '../engine/testing.ts'
import { queueServer } from '../music/testing.ts'
import { music } from '../music.ts'
import { musicState } from '../music-state.svelte.ts'
import { host } from './host.svelte.ts'

// The page's music player comes with the first command, and stays.
await music.setVolume(1)

afterEach(() => host.close())

test.each(['https://elsewhere.invalid/film.mp4', '//elsewhere.invalid/film.mp4', '@elsewhere.invalid/film.mp4'])(
  'a plan does not send the player to another host with %s',
  async (url) => {
    answerApi({ 'POST /playback/film/start': aPlan({ mode: 'direct', url }) })
    host.open('film')
    await expect.poll(() => host.element().src).toContain('film.mp4')
    // Joined straight onto a bare origin, the third url would turn the server's name into user
    // info before the @ and name another host. Comparing parsed origins shows that; looking for
    // text in the address would not.
    expect(new URL(host.element().src).origin).toBe(new URL(serverBase()).origin)
  },
)

test('music falls silent under a film', async () => {
  const sounds = () => [...document.querySelectorAll('audio')].some((each) => !each.paused)
  // Browsers can refuse sound until the page has been touched, so the click comes before `play`.
  await userEvent.click(document.body)
  queueServer(['a'])
  await music.play({ type: 'album', id: 'x' })
  await vi.waitFor(() => expect([musicState.playing, sounds()]).toEqual([true, true]))
  host.open('film')
  await expect.poll(() => host.ownsSession).toBe(true)
  expect([musicState.playing, sounds()]).toEqual([false, false])
})
