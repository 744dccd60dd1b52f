/*
 * Checks which layout a set of device signals gives, and what changing the layout stores, sends
 * and reloads. The reload is mocked and fetch replaced, so a change can run to its end inside the
 * test page. The tests of a change share the list of sent requests, the replaceable answer of the
 * server and the browser's real storage; the hooks around them reset these, and fake timers let
 * the waiting pass at once.
 */
import { afterEach, beforeEach, describe, expect, test, vi } from 'vitest'
import { connectivity } from '../app/connectivity.svelte.ts'
import { type Account, session } from '../app/session.svelte.ts'
import { type DeviceSignals, decideLayout, LAYOUT_OVERRIDE_KEY, TV_TRIAL_KEY } from './device.ts'
import { chooseLayout, endTvTrial, shouldConfirmTv, startTvTrial } from './layout.ts'
import { reloadWithoutDeviceParam } from './reload-layout.ts'

vi.mock('./reload-layout.ts', () => ({ reloadWithoutDeviceParam: vi.fn() }))

const CHROME = 'Mozilla/5.0 (X11; Linux x86_64) AppleWebKit/537.36 Chrome/130.0 Safari/537.36'
const WEBOS = 'Mozilla/5.0 (Web0S; Linux/SmartTV) AppleWebKit/537.36 Chrome/120.0 Safari/537.36'

/**
 * Defaults describe a plain desktop, so a case names just the signals it changes. With `now` at
 * 1000, a trial stored as '1001' is still running and one stored as '1000' has ended.
 */
const decide = (signals: Partial<DeviceSignals>) =>
  decideLayout({
    search: '',
    override: null,
    trial: null,
    car: null,
    userAgent: CHROME,
    width: 1280,
    height: 800,
    now: 1000,
    ...signals,
  }).layout

// A device value in the address outranks the stored ones: `auto` sets aside both the override 'tv'
// and the trial until 2000, and the desktop signals decide.
test.each<[string, Partial<DeviceSignals>, string]>([
  ['a desktop', {}, 'desktop'],
  ['a phone', { width: 390, height: 844 }, 'phone'],
  ['a phone on its side', { width: 932, height: 430 }, 'phone'],
  ['a TV', { userAgent: WEBOS }, 'tv'],
  ['a TV switched off', { userAgent: WEBOS, override: 'off' }, 'desktop'],
  ['a chosen TV layout', { override: 'tv' }, 'tv'],
  ['an override nobody knows', { override: 'on' }, 'desktop'],
  ['a running trial over the override', { override: 'off', trial: '1001' }, 'tv'],
  ['a trial that ended', { trial: '1000' }, 'desktop'],
  ['an address over everything', { search: '?device=tv', override: 'off' }, 'tv'],
  ['an address that asks for the device', { search: '?device=auto', override: 'tv', trial: '2000' }, 'desktop'],
])('%s gets its layout', (_name, signals, kind) => {
  expect(decide(signals)).toMatchObject({ kind, tv: kind === 'tv', rail: kind !== 'phone' })
})

test('only devices that may have no remote are asked first', () => {
  expect(shouldConfirmTv(true, false, true)).toBe(false)
  expect(shouldConfirmTv(false, true, false)).toBe(false)
  expect(shouldConfirmTv(false, true, true)).toBe(true)
  expect(shouldConfirmTv(false, false, false)).toBe(true)
})

describe('a change', () => {
  const sent: string[] = []
  let answer: () => Promise<Response>

  beforeEach(() => {
    vi.useFakeTimers()
    vi.mocked(reloadWithoutDeviceParam).mockClear()
    sent.length = 0
    answer = async () => Response.json({ items: [{ id: 'other' }, { id: 'this', current: true }] })
    // Notes a request as method, path and body before answering, so a request that gets no answer
    // is counted too. The trim drops the space that an empty body leaves behind.
    vi.spyOn(globalThis, 'fetch').mockImplementation(async (input, init) => {
      const request = new Request(input, init)
      sent.push(`${request.method} ${new URL(request.url).pathname} ${await request.text()}`.trim())
      return answer()
    })
    session.signedIn({ id: 'a', session_id: 's' } as Account)
  })
  afterEach(() => {
    vi.useRealTimers()
    localStorage.removeItem(LAYOUT_OVERRIDE_KEY)
    sessionStorage.clear()
    session.anonymous()
  })

  const stored = () => localStorage.getItem(LAYOUT_OVERRIDE_KEY)

  test('tells the server first, then keeps the choice and reloads', async () => {
    await chooseLayout('off')
    expect(sent).toEqual(['GET /api/v1/devices', 'PATCH /api/v1/devices/this {"kind":"browser"}'])
    expect(stored()).toBe('off')
    await chooseLayout('auto')
    // Going back to 'auto' reports no kind, so the two requests of the first choice are still the
    // whole list.
    expect(sent).toHaveLength(2)
    expect(stored()).toBeNull()
    expect(reloadWithoutDeviceParam).toHaveBeenCalledTimes(2)
  })

  test.each([
    ['signed out', () => session.anonymous(), 0, 0],
    ['offline', () => vi.spyOn(connectivity, 'online', 'get').mockReturnValue(false), 0, 0],
    ['the server refuses', () => (answer = async () => new Response('', { status: 500 })), 1, 0],
    ['the server is silent', () => (answer = () => new Promise(() => {})), 1, 5000],
  ])('happens all the same: %s', async (_name, given, requests, wait) => {
    // Has to come before the choice, which may send its first request straight away. The choice is
    // then awaited only after the clock has moved, or the silent server would hold up the test.
    given()
    const changed = chooseLayout('tv')
    await vi.advanceTimersByTimeAsync(wait)
    await changed
    expect(stored()).toBe('tv')
    expect(reloadWithoutDeviceParam).toHaveBeenCalledOnce()
    expect(sent).toHaveLength(requests)
  })

  test('to the TV layout on trial lasts only when it is kept in time', async () => {
    startTvTrial()
    expect(reloadWithoutDeviceParam).toHaveBeenCalledOnce()
    await vi.advanceTimersByTimeAsync(14_000)
    endTvTrial(true)
    expect(stored()).toBe('tv')
    expect(sessionStorage.getItem(TV_TRIAL_KEY)).toBeNull()
    expect(reloadWithoutDeviceParam).toHaveBeenCalledOnce()
    // The report is not awaited by `endTvTrial`, so the request may turn up a little later.
    await vi.waitFor(() => expect(sent.at(-1)).toContain('{"kind":"tv"}'))

    localStorage.removeItem(LAYOUT_OVERRIDE_KEY)
    startTvTrial()
    // 16 s is past the 15 s of the trial, so keeping comes too late: nothing is stored, and the
    // third reload leaves the trial.
    await vi.advanceTimersByTimeAsync(16_000)
    endTvTrial(true)
    expect(stored()).toBeNull()
    expect(reloadWithoutDeviceParam).toHaveBeenCalledTimes(3)
  })
})
