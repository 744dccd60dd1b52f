/*
 * Checks how addresses of pictures are put together and when the end of a link is told with its
 * hour.
 */
import { expect, onTestFinished, test, vi } from 'vitest'
import { linkEnd, publicMediaUrl } from './links.ts'

test.each([
  ['p/t/poster', 'https://home.test/media/p/t/poster'],
  ['/api/v1/img/a', 'https://home.test/media/api/v1/img/a'],
  ['/public/t/img', 'https://home.test/media/api/v1/public/t/img'],
])('the picture %s of a public page is found under the base path', (path, address) => {
  expect(publicMediaUrl(path, 'https://home.test/media')).toBe(address)
})

test('a link that ends within two days names the hour', () => {
  vi.useFakeTimers({ now: Date.parse('2026-06-01T12:00:00Z') })
  onTestFinished(() => void vi.useRealTimers())
  const words = { date: () => 'day', dateTime: () => 'day and hour' }
  // Counted from noon on 1 June these are 24 hours, a minute under 48, and exactly 48, which
  // already gets the day alone.
  const ends = ['2026-06-02T12:00:00Z', '2026-06-03T11:59:00Z', '2026-06-03T12:00:00Z']
  expect(ends.map((end) => linkEnd(end, words))).toEqual(['day and hour', 'day and hour', 'day'])
})
