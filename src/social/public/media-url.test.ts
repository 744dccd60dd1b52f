/*
 * Checks which addresses `guestMediaUrl` accepts and completes, and which it refuses, against a
 * fixed base.
 */
import { expect, test } from 'vitest'
import { guestMediaUrl } from './media-url.ts'

const BASE = 'https://home.test/media'

test.each(['/media/m/g/a/film.mp4', 'm/g/a/film.mp4', `${BASE}/m/g/a/film.mp4`])('%s is a guest’s', (address) => {
  expect(guestMediaUrl(address, BASE)).toBe(`${BASE}/m/g/a/film.mp4`)
})

test.each([
  '/m/g/a',
  '/media/m/f/a',
  '/media/m/g/../../api/v1/me',
  '/media/m/g/%2e%2e/f/a',
  '//other.test/media/m/g/a',
  'https://home.test@other.test/media/m/g/a',
  'http://home.test/media/m/g/a',
  'javascript:/media/m/g/',
])('%s is refused', (address) => {
  expect(() => guestMediaUrl(address, BASE)).toThrow('invalid guest media URL')
})
