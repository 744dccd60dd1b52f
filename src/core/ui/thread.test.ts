/*
 * Checks how resume data becomes a fraction and the stretches of a bar, with zero lengths and
 * positions outside the title.
 */
import { expect, test } from 'vitest'
import { resumeFraction, threadSegments } from './thread.ts'

const span = (from_s: number, to_s: number, device: string) => ({ from_s, to_s, device })
const resume = (position_s: number, duration_s: number, ...thread: ReturnType<typeof span>[]) => ({
  resume: { position_s, duration_s, thread },
})

test('how far a title is stays within its length', () => {
  expect([resume(60, 120), resume(130, 120), resume(600, 0), resume(-5, 120), {}].map(resumeFraction)).toEqual([
    0.5, 1, 0, 0, 0,
  ])
})

test('stretches alternate by device, the shortest ones stay visible, empty ones count for nothing', () => {
  // Of 1000 s, 150 to 152 is 0.2 % and is widened to 0.5, while 900 to 1200 is cut off at 100 %.
  // The empty stretch goes before devices are numbered, so 'b' is the second.
  const thread = [span(0, 100, 'a'), span(100, 100, 'x'), span(150, 152, 'b'), span(900, 1200, 'a')]
  expect(threadSegments(resume(0, 1000, ...thread))).toEqual([
    { from: 0, width: 10, alt: false },
    { from: 15, width: 0.5, alt: true },
    { from: 90, width: 10, alt: false },
  ])
  expect(threadSegments(resume(0, 0, ...thread))).toEqual([])
})
