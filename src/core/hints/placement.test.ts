/*
 * Checks where the bubble lands, with a 200 by 100 bubble and an anchor 40 wide and high.
 */
import { expect, it } from 'vitest'
import { placeBubble } from './placement.ts'

const anchor = (left: number, top: number) => ({ left, top, width: 40, bottom: top + 40 })

// At top 122 the bubble starts at 122 - 10 - 100 = 12, exactly the margin; at 121 it would be 11,
// so it goes below, to 161 + 10.
it.each([
  ['above and centred', anchor(380, 300), { left: 300, top: 190, points: 'down', tip: 100 }],
  ['just fits above', anchor(380, 122), { left: 300, top: 12, points: 'down', tip: 100 }],
  ['below without room above', anchor(380, 121), { left: 300, top: 171, points: 'up', tip: 100 }],
  ['inside the right edge', anchor(760, 300), { left: 588, top: 190, points: 'down', tip: 192 }],
  ['inside the left edge', anchor(0, 300), { left: 12, top: 190, points: 'down', tip: 8 }],
])('a bubble stands %s', (_, rect, place) => {
  expect(placeBubble(rect, { width: 200, height: 100 }, { width: 800, height: 600 })).toEqual(place)
})

it('stays in a window that is hardly higher than the bubble', () => {
  // Below would be 110, but the window allows 130 - 100 - 12 = 18.
  const place = placeBubble(anchor(380, 60), { width: 200, height: 100 }, { width: 800, height: 130 })
  expect(place.top).toBe(18)
})
