/*
 * Checks the row arithmetic with plain numbers first, then the grid component in a real browser,
 * since layout, scrolling and focus decide what it draws. `open` renders a grid of the numbers
 * from 0 and returns helpers that read the drawn cells. Places come from `aria-posinset` and count
 * from 1, so the item 4000 stands at place 4001.
 */
import { createRawSnippet } from 'svelte'
import { expect, onTestFinished, test, vi } from 'vitest'
import { page } from 'vitest/browser'
import { render } from 'vitest-browser-svelte'
import { device } from '../tv/device.ts'
import { drawTowards, gridColumns, type Range, rowsInView } from './grid-window.ts'
import PagedGrid from './PagedGrid.svelte'

const tile = createRawSnippet<[number, number]>((item) => ({ render: () => `<button>${item()}</button>` }))
const numbers = (length: number) => Array.from({ length }, (_, i) => i)

const open = async (length: number, more = {}) => {
  // The tests share one page, and a scroll position left by an earlier one would start the grid in
  // the middle.
  scrollTo(0, 0)
  const onEnd = vi.fn()
  const screen = await render(PagedGrid<number>, { items: numbers(length), tile, key: String, onEnd, ...more })
  const drawn = () => [...screen.container.querySelectorAll('li')]
  const places = () => drawn().map((cell) => Number(cell.getAttribute('aria-posinset')))
  return { ...screen, onEnd, drawn, places }
}

// With a gap of 12, 600 pixels give floor(612 / 116) = 5 columns, and (600 - 48) / 5 = 110.4 for
// each tile. In 80 pixels not even one minimum fits, yet one column remains and its tile shrinks
// to the width.
test.each([
  [600, 104, { columns: 5, tile: 110.4 }],
  [80, 104, { columns: 1, tile: 80 }],
])('a width of %i fits as many tiles of %i as it can', (width, min, shape) => {
  expect(gridColumns(width, min, 12)).toEqual(shape)
})

// At 1050 the view covers rows 10 to 14, the last not included, and two more on each side make 8
// to 16. Far outside the grid one row is still drawn, the first or the last.
test.each([
  ['at the top', 0, [0, 5]],
  ['above the grid', -5000, [0, 1]],
  ['in the middle', 1050, [8, 16]],
  ['past the end', 1e6, [99, 100]],
])('%s the rows in view are drawn with two more on each side', (_, above, rows) => {
  expect(rowsInView({ rows: 100, rowHeight: 100, above, viewHeight: 300 }, 2)).toEqual(rows)
})

// The arguments are the drawn, needed and wanted ranges and a step of 3. After a jump from [900,
// 930] both ends are clamped to 50, and the needed start pulls the first back to 20, which gives
// [20, 50].
test.each<[string, Range, Range]>([
  ['grows a little on both sides', [20, 40], [17, 43]],
  ['reaches what is wanted and no further', [11, 49], [10, 50]],
  ['lets go of what is far away', [0, 30], [10, 40]],
  ['begins with what is in view after a jump', [900, 930], [20, 50]],
  ['draws at once what has come into view', [20, 30], [17, 40]],
])('the drawn range %s', (_, drawn, next) => {
  expect(drawTowards(drawn, [20, 40], [10, 50], 3)).toEqual(next)
})

test('of 20,000 items only those near the view are drawn, each at its place', async () => {
  const { drawn, places, onEnd } = await open(20_000, { total: 30_000 })
  await vi.waitFor(() => expect(places()[0]).toBe(1))
  expect(drawn().length).toBeLessThan(80)
  // The announced size is the total of the listing, not the number of items loaded so far.
  expect(drawn()[0]?.getAttribute('aria-setsize')).toBe('30000')
  expect(onEnd).not.toHaveBeenCalled()

  const top = drawn()[0]
  scrollTo(0, 100_000)
  await vi.waitFor(() => expect(places()[0]).toBeGreaterThan(1000))
  // Rows that are left behind leave the document; they are not just hidden.
  expect(top?.isConnected).toBe(false)
  const inView = drawn().filter((cell) => {
    const { top, bottom } = cell.getBoundingClientRect()
    return bottom > 0 && top < innerHeight
  })
  // Text and place must agree, or the right tiles would be drawn at the wrong spot.
  expect(inView[0]?.textContent).toBe(String(Number(inView[0]?.getAttribute('aria-posinset')) - 1))
  expect(inView.length).toBeGreaterThan(10)

  // Further than the page reaches, so the browser stops at its bottom.
  scrollTo(0, 1e7)
  await vi.waitFor(() => expect(onEnd).toHaveBeenCalled())
  expect(places().at(-1)).toBe(20_000)
})

// An empty grid asks as well. Three items still leave room, and the new list alone, without any
// scrolling, must bring the second call.
test('a grid that does not fill the view asks for more with every new list', async () => {
  const { onEnd, rerender } = await open(0)
  await vi.waitFor(() => expect(onEnd).toHaveBeenCalledTimes(1))
  await rerender({ items: numbers(3) })
  await vi.waitFor(() => expect(onEnd).toHaveBeenCalledTimes(2))
})

test('an item that is not drawn is brought into view, one that is stays where it is', async () => {
  const { component, places } = await open(5000)
  await vi.waitFor(() => expect(places()[0]).toBe(1))
  component.reveal(3)
  // Item 3 is in view already, so the page must not move.
  expect(scrollY).toBe(0)
  component.reveal(4000)
  await vi.waitFor(() => expect(places()).toContain(4001))
})

test('what is in view stays there while a phone is turned to and fro', async () => {
  onTestFinished(() => page.viewport(1280, 800))
  await page.viewport(390, 844)
  const { places } = await open(5000)
  await vi.waitFor(() => expect(places()[0]).toBe(1))
  scrollTo(0, 50_000)
  // Samples the tiles under three points, 60 pixels from the left edge at a quarter, half and
  // three quarters of the height.
  const inView = () => {
    const cells = [0.25, 0.5, 0.75].map((part) => document.elementFromPoint(60, innerHeight * part)?.closest('li'))
    return cells.map((cell) => Number(cell?.getAttribute('aria-posinset')))
  }
  await vi.waitFor(() => expect(inView()[0]).toBeGreaterThan(200))
  const upright = inView()
  // Turned several times, because a small shift at each turn would add up.
  for (let turn = 0; turn < 3; turn++) {
    await page.viewport(844, 390)
    // Lying down, the phone shows fewer rows, so the tiles only have to be drawn; upright again,
    // the same ones must be under the same points.
    await vi.waitFor(() => expect(places()).toEqual(expect.arrayContaining(upright)))
    await page.viewport(390, 844)
    await vi.waitFor(() => expect(inView()).toEqual(upright))
  }
})

test('tiles that stay keep their elements when the list changes', async () => {
  const { drawn, rerender } = await open(10)
  await vi.waitFor(() => expect(drawn()).toHaveLength(10))
  const [first, second] = drawn()
  first?.querySelector('button')?.focus()
  await rerender({ items: [99, ...numbers(10)] })
  // The new item took the first place, so the old first two are now second and third. They must be
  // the same elements, or the focused button would lose its focus.
  expect(drawn().slice(1, 3)).toEqual([first, second])
  expect(first?.contains(document.activeElement)).toBe(true)
})

test('the Down key of a remote waits until the next row holds its cards', async () => {
  // The device object is shared, so the flag is taken back when the test ends.
  Object.assign(device, { tv: true })
  onTestFinished(() => void Object.assign(device, { tv: false }))
  const { drawn } = await open(10, { min: 400 })
  await vi.waitFor(() => expect(drawn().length).toBeGreaterThan(5))
  const down = () => new KeyboardEvent('keydown', { key: 'ArrowDown', bubbles: true, cancelable: true })
  const moves = () => drawn()[0]?.firstElementChild?.dispatchEvent(down())
  // `dispatchEvent` returns false once a listener has called `preventDefault`, so true means that
  // the key was let through.
  expect(moves()).toBe(true)
  // Empties every cell but the first, as if the cards of the next row were not there yet; the key
  // is then held back.
  for (const cell of drawn().slice(1)) cell.firstElementChild?.remove()
  expect(moves()).toBe(false)
})
