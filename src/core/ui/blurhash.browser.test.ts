import { expect, test, vi } from 'vitest'
import { blurhashAverage, decodeBlurhash, PlaceholderQueue, placeholderImage } from './blurhash.ts'

// One component, the colour 0x336699, in base 83.
const PLAIN = '005rLb'
/**
 * L is digit 21, so 21 % 9 + 1 = 4 columns and 2 + 1 = 3 rows: 4 + 2 * 12 = 28 characters, and one
 * more or fewer makes it invalid.
 */
const RICH = 'LEHV6nWB2yk8pyo0adR*.7kCMdnj'

test('a hash of one colour gives that colour everywhere', () => {
  const average = blurhashAverage(PLAIN)
  const [r, g, b] = average.match(/\d+/g)?.map(Number) ?? []
  const pixels = decodeBlurhash(PLAIN, 2, 2)
  expect(pixels).toHaveLength(16)
  for (let i = 0; i < 16; i += 4) {
    expect(Math.abs((pixels?.[i] ?? 999) - (r ?? 0))).toBeLessThan(3)
    expect(Math.abs((pixels?.[i + 1] ?? 999) - (g ?? 0))).toBeLessThan(3)
    expect(Math.abs((pixels?.[i + 2] ?? 999) - (b ?? 0))).toBeLessThan(3)
    expect(pixels?.[i + 3]).toBe(255)
  }
})

test.each(['', '00000', `${RICH}x`, RICH.slice(0, -1)])('"%s" is no hash and paints nothing', (hash) => {
  expect(decodeBlurhash(hash, 4, 4)).toBeUndefined()
  expect(placeholderImage(hash, 1)).toBe('')
})

test('a placeholder has the shape of its picture', async () => {
  const image = new Image()
  // The slice strips `url(` and the closing bracket.
  image.src = placeholderImage(RICH, 2 / 3).slice(4, -1)
  await image.decode()
  // The width is fixed at 16, and 16 / (2 / 3) = 24.
  expect([image.naturalWidth, image.naturalHeight]).toEqual([16, 24])
})

test('a picture that is gone is not painted, and one paint serves all of its kind', async () => {
  const paint = vi.fn((hash: string) => `url(${hash})`)
  const queue = new PlaceholderQueue(paint)
  const done = vi.fn()
  queue.add('gone', 1, done)()
  queue.add('a', 1, done)
  queue.add('a', 1, done)
  queue.add('a', 2, done)
  await expect.poll(() => done.mock.calls.flat()).toEqual(['url(a)', 'url(a)', 'url(a)'])
  // The second job of ratio 1 is answered from the cache, whose key includes the ratio.
  expect(paint.mock.calls).toEqual([
    ['a', 1],
    ['a', 2],
  ])
  expect(queue.cached('a', 2)).toBe('url(a)')
})
