/*
 * Checks how refs and widths become image addresses, and when the object address of a local image
 * is released. Single widths and srcsets draw on the same fixed steps. The grant in
 * `shellLink.img` is state shared by the whole module, so it is emptied after each test.
 */
import { afterEach, expect, test, vi } from 'vitest'
import { shellLink } from '../platform/native-shell.ts'
import {
  discoverImageUrl,
  imageUrl,
  ladderWidth,
  musicCoverUrl,
  pictureSources,
  setLocalImage,
  srcsetFor,
} from './images.ts'

afterEach(() => {
  shellLink.img = ''
})

/**
 * Reads the widths back from a srcset: entries ending in "112w" and "128w" give 112 and 128. This
 * works because the addresses hold no spaces.
 */
const steps = (srcset: string) => srcset.split(', ').map((entry) => Number(entry.split(' ')[1]?.replace('w', '')))

test.each([
  [1, 64],
  [65, 80],
  [1920, 1920],
  [5000, 1920],
])('a width of %i asks for %i', (width, step) => {
  expect(ladderWidth(width)).toBe(step)
})

test('every image of the server carries the grant of a native shell', () => {
  shellLink.img = '&g=grant'
  expect(imageUrl('poster/1 a', 200)).toBe('http://localhost/api/v1/img/poster%2F1%20a?w=200&g=grant')
  expect(discoverImageUrl('tmdb:/x.jpg', 200)).toBe(
    'http://localhost/api/v1/discover/image/tmdb%3A%2Fx.jpg?w=200&g=grant',
  )
  expect(musicCoverUrl('mb:album:7/8', 200)).toBe('http://localhost/api/v1/discover/music/cover/7%2F8?w=200&g=grant')
})

test('a picture measured between its bounds offers steps for dense screens', () => {
  const { sizes, src, srcset } = pictureSources('a', 150, 100, 200, imageUrl)
  expect(sizes).toBe('150px')
  expect(src).toBe(imageUrl('a', 160))
  // The lower bound 100 rounds up to 112, and the upper one is four times 200.
  expect(steps(srcset)).toEqual([112, 128, 160, 200, 240, 280, 320, 400, 480, 560, 640, 800])
  // Shown narrower or wider than foreseen, it still finds its step.
  expect(steps(pictureSources('a', 60, 100, 200, imageUrl).srcset)[0]).toBe(64)
  // The shown width replaces a bound that it exceeds: four times 470 is 1880, which rounds up to
  // 1920.
  expect(steps(pictureSources('a', 470, 100, 200, imageUrl).srcset).at(-1)).toBe(1920)
  // Both ends lie beyond the widest step, so only that one is left.
  expect(steps(srcsetFor('a', 3000, 3000))).toEqual([1920])
})

test('an image of this device is released when another one replaces it, not when it is registered again', () => {
  const revoke = vi.spyOn(URL, 'revokeObjectURL').mockImplementation(() => {})
  expect(imageUrl('local:1', 64)).toBe('')
  setLocalImage('local:1', 'blob:a')
  // Releasing an address that is registered again would break the image that still uses it.
  setLocalImage('local:1', 'blob:a')
  expect(revoke).not.toHaveBeenCalled()
  expect(imageUrl('local:1', 640)).toBe('blob:a')
  setLocalImage('local:1', 'blob:b')
  expect(revoke).toHaveBeenLastCalledWith('blob:a')
  setLocalImage('local:1')
  expect(revoke).toHaveBeenLastCalledWith('blob:b')
  expect(imageUrl('local:1', 64)).toBe('')
})
