/*
 * Runs the banners, the connection check and the requests against made-up answers and a fake
 * clock. Tests of the banners start them, let time pass and compare the texts on the page and the
 * focus. Tests of requests look at what was asked and what became of the promise.
 */
import { expect, onTestFinished, test, vi } from 'vitest'
import { DeadlineError } from '#core/plain/deadline.ts'
import { forGood } from '#core/testing/leftovers.ts'
import { LiteI18n } from '../i18n.ts'
import { fakeClock, never, ROOT, railLink, remote, serve } from '../testing.ts'
import { alerts } from './alerts.ts'
import { startBanners } from './banners.ts'
import { apiRequest } from './requests.ts'

const meta = { version: '1.6.0', build: 'dev' }
const LOST = 'Lost connection to the server. Reload the page.Reload'
const TOAST = 'Update ready: press OK'

const shown = () => [...document.querySelectorAll('.banners > *')].map((each) => each.textContent)

function start(isPlaying = () => false) {
  // startBanners writes its functions into the shared alerts, so a copy is kept to restore them
  // from.
  const before = { ...alerts }
  const focus = remote()
  forGood(() => startBanners(new LiteI18n(), focus, ROOT, isPlaying))
  onTestFinished(() => {
    document.querySelector('.banners')?.remove()
    Object.assign(alerts, before)
  })
  return focus
}

test.for([
  ['silence', never, [LOST]],
  ['the page of a portal', () => [503, '<html>'], [LOST]],
  ['something else than JSON', (): unknown => 'welcome', [LOST]],
  ['a record without a version', () => ({}), [LOST]],
  ['a refusal of the server itself', (): unknown => 503, []],
  ['a refused connection', () => Promise.reject(new TypeError()), []],
  ['another build', () => ({ ...meta, build: 'next' }), [TOAST]],
  ['an update', () => ({ ...meta, updating: true }), ['Orvan is updating: new playback waits a few minutes']],
] as const)('what the page says after %s', async ([, answer, banners]) => {
  const pass = fakeClock()
  serve(answer)
  start()
  // Silence is noticed only when the 5 s allowed for metadata are over.
  await pass(5000)
  expect(shown()).toEqual(banners)
})

test('a lost server is asked after growing pauses, until it is back', async () => {
  const pass = fakeClock()
  const began = Date.now()
  const moments: number[] = []
  // push returns the new length, so the first seven requests get a page and the eighth the true
  // metadata.
  serve(() => (moments.push((Date.now() - began) / 1000) < 8 ? '<html>' : meta))
  const focus = start()
  railLink(focus)
  await pass(212_000)
  // The next check is still a second away: confirmLoss answers from the waiting recheck and sends
  // no request of its own.
  expect([await alerts.confirmLoss(), focus.focusItem('reload')]).toEqual([true, true])
  await pass(1000)
  // The gaps are 3, 6, 12, 24, 48, 60 and 60 s: doubled each time, up to one minute.
  expect(moments).toEqual([0, 3, 9, 21, 45, 93, 153, 213])
  expect([shown(), focus.current?.id, focus.focusItem('reload')]).toEqual([[], 'nav:home', false])
})

test('a film keeps another build waiting, but not a refusal of this one, which takes the focus afterwards', async () => {
  const pass = fakeClock()
  let isPlaying = true
  serve(({ path }) => (path === '/meta' ? { ...meta, build: 'next' } : 426))
  const focus = start(() => isPlaying)
  await pass()
  expect(shown()).toEqual([])
  expect((await apiRequest(ROOT, '/me/home')).status).toBe(426)
  await pass(5000)
  // The toast is there although the film plays, since this build was refused, but the focus stays
  // away until playback ends.
  expect([shown(), focus.current]).toEqual([[TOAST], undefined])
  isPlaying = false
  await pass(1000)
  expect(focus.current?.id).toBe('up')
})

test('a refusal of one thing alone does not end the sign-in', async () => {
  const asked = serve(({ path }) => (path === '/me' ? 200 : 401))
  // The 401 reaches the caller because /me, asked next, still answers 200.
  expect((await apiRequest(ROOT, '/me/home')).status).toBe(401)
  expect(asked.map(({ path }) => path)).toEqual(['/me/home', '/me'])
})

test('a refused code, and a refusal while an app signs out, do not load the page again', async () => {
  const pass = fakeClock()
  serve(() => 401)
  const isLeaving = vi.fn(() => true)
  vi.stubGlobal('OrvanNative', { isLeaving })
  const answered: string[] = []
  for (const path of ['/auth/device/poll', '/me/home']) {
    void apiRequest(ROOT, path).then(() => answered.push(path))
  }
  await pass()
  // The call to /me/home stays pending for good: /me is refused too, so showSignIn runs, and
  // isLeaving keeps it from reloading.
  expect(answered).toEqual(['/auth/device/poll'])
  expect(isLeaving).toHaveBeenCalledOnce()
})

test('a body that stalls fails its request and has the server checked', async () => {
  const pass = fakeClock()
  const check = vi.spyOn(alerts, 'confirmLoss')
  const cancel = vi.fn()
  // A stream that neither delivers nor closes: the head arrives, and the body runs into the 5 s
  // allowed between chunks.
  vi.stubGlobal('fetch', async () => new Response(new ReadableStream({ cancel })))
  const outcome = apiRequest(ROOT, '/me/home').catch((error) => error)
  await pass(5000)
  expect(await outcome).toBeInstanceOf(DeadlineError)
  expect(check).toHaveBeenCalledOnce()
  await vi.waitFor(() => expect(cancel).toHaveBeenCalled())
})
