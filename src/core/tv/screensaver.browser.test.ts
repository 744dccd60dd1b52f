/*
 * Runs the screensaver in a real page on a fake clock, so that minutes without a touch pass at
 * once. Tests that start it hand over a loader of picture rows, let `idle` move the clock and look
 * for `.saver` in the document. `start` leaves the stop function in a shared variable, and the
 * hook after each test calls it while the clock is still fake, because the pending timeout belongs
 * to that clock.
 */
import { flushSync } from 'svelte'
import { afterEach, beforeAll, beforeEach, expect, test, vi } from 'vitest'
import { openVideo } from '../app/video.svelte.ts'
import { i18n } from '../i18n/i18n.svelte.ts'
import { type LoadRows, saverBackdrops } from './backdrops.ts'
import { SAVER_IDLE_MS, saverIdleMs, startScreensaver } from './screensaver.ts'
import { stayAwake } from './stay-awake.ts'

const saver = () => document.querySelector('.saver')
const row = (...refs: string[]) => ({
  items: refs.map((ref) => ({ item: { name: `Film ${ref}`, backdrop: { ref } } })),
})

let stop = () => {}
const start = (loadRows: LoadRows) => {
  stop = startScreensaver(loadRows)
}

beforeAll(() => i18n.ready())
beforeEach(() => {
  vi.useFakeTimers()
})
afterEach(() => {
  stop()
  openVideo.itemId = undefined
  vi.useRealTimers()
})

const idle = (ms = SAVER_IDLE_MS) => vi.advanceTimersByTimeAsync(ms)
const press = (repeat = false) => {
  const event = new KeyboardEvent('keydown', { key: 'Enter', bubbles: true, cancelable: true, repeat })
  document.body.dispatchEvent(event)
  return event
}

// `null` becomes 0 and `500` is a number too, but both lie below the floor of 1000 ms; `soon`
// becomes NaN.
test.each([
  [null, SAVER_IDLE_MS],
  ['500', SAVER_IDLE_MS],
  ['soon', SAVER_IDLE_MS],
  ['60000', 60_000],
])('a stored idle time of %s means %i ms', (stored, ms) => {
  expect(saverIdleMs(stored)).toBe(ms)
})

test('pictures come once each, at most 24, in changing order', () => {
  const refs = Array.from({ length: 40 }, (_, i) => String(i))
  const rows = [row(...refs, '0', '1'), { items: [{ item: { name: 'No picture' } }] }, row('2')]
  const orders = new Set(
    Array.from({ length: 5 }, () =>
      saverBackdrops(rows)
        .map(({ ref }) => ref)
        .join(),
    ),
  )
  expect(orders.size).toBeGreaterThan(1)
  for (const order of orders) expect(new Set(order.split(','))).toHaveLength(24)
  expect(
    saverBackdrops([row('a', 'b', 'a')])
      .map(({ name }) => name)
      .sort(),
  ).toEqual(['Film a', 'Film b'])
})

test('it shows when nobody touches anything, and the key that ends it does nothing else', async () => {
  start(async () => [row('a', 'b')])
  await idle(SAVER_IDLE_MS - 1000)
  // This press at 299 s goes through untouched and starts the full 300 s again: 299,999 ms later
  // nothing shows, and 1 ms more brings the layer.
  expect(press().defaultPrevented).toBe(false)
  await idle(SAVER_IDLE_MS - 1)
  expect(saver()).toBeNull()
  await idle(1)
  expect(saver()?.querySelector('img')?.src).toContain('w=1920')
  await idle(12_000)
  expect(saver()?.querySelectorAll('img')).toHaveLength(2)

  const reached = vi.fn()
  document.body.addEventListener('keydown', reached)
  expect(press().defaultPrevented).toBe(true)
  expect(saver()).toBeNull()
  // A repeat still belongs to the press that woke the screen, though the layer is gone by now. The
  // fresh press below ends that state and does reach the page, so it has to follow the check on
  // `reached`.
  expect(press(true).defaultPrevented).toBe(true)
  expect(reached).not.toHaveBeenCalled()
  expect(press().defaultPrevented).toBe(false)
  document.body.removeEventListener('keydown', reached)
})

test('a film that plays holds it back', async () => {
  start(async () => [])
  openVideo.itemId = 'film'
  // The timeout does fire here, finds the film and merely starts over, so a whole idle time is due
  // again once nothing holds it back.
  await idle()
  expect(saver()).toBeNull()
  openVideo.itemId = undefined
  const letGo = stayAwake()
  await idle()
  expect(saver()).toBeNull()
  letGo()
  await idle()
  expect(saver()).not.toBeNull()
})

test('it makes way for a film that another device sends, whose first key then counts', async () => {
  start(async () => [])
  await idle()
  expect(saver()).not.toBeNull()
  openVideo.itemId = 'film'
  flushSync()
  expect(saver()).toBeNull()
  expect(press().defaultPrevented).toBe(false)
})

test('without pictures, and before they arrive, the wordmark drifts; rows that come too late draw nothing', async () => {
  let answer: (rows: Awaited<ReturnType<LoadRows>>) => void = () => {}
  start(() => new Promise((resolve) => (answer = resolve)))
  await idle()
  expect(saver()?.textContent).toContain('orvan')
  // Wakes the screen while the loader is still pending. The 12 s that follow are far below the
  // idle time, so a layer seen then could only be the old one.
  dispatchEvent(new PointerEvent('pointermove'))
  answer([row('a')])
  await idle(12_000)
  expect(saver()).toBeNull()
  expect(document.querySelector('img')).toBeNull()
})
