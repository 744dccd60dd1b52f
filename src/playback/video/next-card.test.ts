/*
 * Drives NextCard by hand with chosen positions and ticks, so no clock or video is needed. The
 * cards count down from 10 and lead the credits by 5 seconds; a title lasts 2400 seconds unless a
 * row says otherwise.
 */
import { expect, test } from 'vitest'
import { NextCard, type NextCardInput } from './next-card.ts'

const card = (autoplay = true) => new NextCard({ countdownS: 10, autoplay, leadS: 5 })

const moment = (position: number, more: Partial<NextCardInput> = {}): NextCardInput => ({
  position,
  duration: 2400,
  markers: [],
  ended: false,
  played: 60,
  ...more,
})

const credits = (start_s: number) => ({ markers: [{ kind: 'credits' as const, start_s, end_s: 2400 }] })

// The point is where the card appears, the boundary where its countdown begins. Credits at 2300
// less the lead of 5 give 2295. A season offset of 90 gives 2400 - 90 - 5 = 2305, while the
// boundary stays at 2400 - 30 = 2370.
test.each<[name: string, point: number, boundary: number, more: Partial<NextCardInput>]>([
  ['two minutes before the end of a long title', 2280, 2370, {}],
  ['shortly before its credits', 2295, 2300, credits(2300)],
  ['where the credits of the season usually begin', 2305, 2370, { seasonOffsetS: 90 }],
  ['half a minute before the end of a short title', 570, 570, { duration: 600 }],
  ['in the second half of a very short one', 12, 12, { duration: 24 }],
])('the card comes up %s', (_name, point, boundary, more) => {
  const next = card()
  expect(next.update(moment(point - 1, more))).toBe(false)
  expect(next.update(moment(point, more))).toBe(true)
  expect(next.atBoundary).toBe(point === boundary)
  next.update(moment(boundary, more))
  expect([next.atBoundary, next.remaining]).toEqual([true, 10])
})

test('a title opened in its credits offers nothing until some of it was watched, or it is over', () => {
  expect(card().update(moment(2390, { played: 0 }))).toBe(false)
  expect(card().update(moment(2400, { played: 0, ended: true }))).toBe(true)
})

test('a cancelled card returns only after a jump back', () => {
  const next = card()
  next.update(moment(2380))
  next.cancel()
  expect([next.update(moment(2390)), next.remaining]).toEqual([false, 0])
  // 1000 lies before the card's point at 2280, which clears the cancellation and the old count.
  next.update(moment(1000))
  expect([next.update(moment(2390)), next.remaining]).toEqual([true, 10])
})

test('the countdown runs out once, and never runs where nothing may start by itself', () => {
  const [counting, waiting] = [card(), card(false)]
  for (const next of [counting, waiting]) next.update(moment(2380))
  // The tenth tick, at index 9, takes the count from 1 to 0.
  expect(Array.from({ length: 11 }, () => counting.tick()).indexOf(true)).toBe(9)
  // Only an undefined count is refilled, so a further update leaves the 0 alone.
  counting.update(moment(2381))
  expect([counting.up, counting.remaining, counting.tick()]).toEqual([true, 0, false])
  expect([waiting.up, waiting.remaining, waiting.tick()]).toEqual([true, 0, false])
})
