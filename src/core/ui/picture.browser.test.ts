/*
 * Renders `Picture` with images registered under `local:` refs and checks when its `img` appears,
 * whether it fades in, and when the name stands there instead. The lookup `image()` asks the page
 * anew each time, because the element comes and goes with the props.
 */
import { beforeEach, expect, test, vi } from 'vitest'
import { page } from 'vitest/browser'
import { render } from 'vitest-browser-svelte'
import * as images from './images.ts'
import { setLocalImage } from './images.ts'
import Picture from './Picture.svelte'
import { isScrolling } from './scrolling.ts'

const PIXEL = 'data:image/gif;base64,R0lGODlhAQABAIAAAAAAAP///yH5BAEAAAAALAAAAAABAAEAAAIBRAA7'

const image = () => document.querySelector('img')

beforeEach(() => {
  vi.spyOn(URL, 'revokeObjectURL').mockImplementation(() => {})
  setLocalImage('local:good', PIXEL)
  // This one has an address but fails to load, whereas `local:unknown` further down has no address
  // at all.
  setLocalImage('local:bad', 'data:image/png;base64,AAAA')
})

test('takes the size of its place, fades in, and a failure lasts as long as the picture', async () => {
  const target = document.createElement('div')
  // A fractional width tells the two results apart: `sizes` gets whole pixels, 150, while the box
  // keeps its exact 149.5.
  target.style.width = '149.5px'
  document.body.append(target)
  const view = await render(Picture, { target, props: { name: 'Winter', image: { ref: 'local:bad' }, ratio: '1 / 1' } })
  await expect.element(page.getByText('Winter')).toBeVisible()
  expect(image()).toBeNull()

  // The same component gets another ref, so the failure of the first must not stick to it.
  await view.rerender({ image: { ref: 'local:good' } })
  await expect.poll(() => image()?.classList.contains('loaded')).toBe(true)
  expect(image()?.sizes).toBe('150px')
  expect(target.firstElementChild?.getBoundingClientRect().height).toBe(149.5)
  expect(page.getByText('Winter').query()).toBeNull()
  target.remove()
})

test('a picture that comes while the page moves is there at once, one at rest fades in', async () => {
  const fadeOf = async () => {
    const view = await render(Picture, {
      name: 'Winter',
      image: { ref: 'local:good' },
      min: 100,
      max: 100,
      eager: true,
    })
    await expect.poll(() => image()?.classList.contains('loaded')).toBe(true)
    // The computed style is live, so the duration is read out before the element goes.
    const { transitionDuration } = getComputedStyle(image() as Element)
    // Otherwise the next call would find this image first.
    await view.unmount()
    return transitionDuration
  }
  // The page has to be at rest first, or the fade expected next would be missing.
  await expect.poll(isScrolling).toBe(false)
  expect(await fadeOf()).toBe('0.24s')
  // With the clock stopped, the move stays the latest thing that happened.
  vi.spyOn(performance, 'now').mockReturnValue(performance.now())
  dispatchEvent(new Event('scroll'))
  expect(await fadeOf()).toBe('0s')
})

test('without an image, or with one this device no longer has, the name stands in for it', async () => {
  const view = await render(Picture, { name: 'Winter', min: 100, max: 100 })
  await expect.element(page.getByText('Winter')).toBeVisible()
  await view.rerender({ name: 'Summer', image: { ref: 'local:unknown' } })
  await expect.element(page.getByText('Summer')).toBeVisible()
  // The empty address is what tells an image that is gone from one that can be tried.
  expect(images.imageUrl('local:unknown', 64)).toBe('')
  expect(image()).toBeNull()
})

test('a picture below the fold waits until it comes into view', async () => {
  const target = document.createElement('div')
  target.style.cssText = 'width: 100px; margin-top: 5000px'
  document.body.append(target)
  const props = { name: 'Winter', image: { ref: 'local:good' }, min: 100, max: 100, onscreen: true }
  await render(Picture, { target, props })
  // An absence cannot be polled for, since the first look would already pass. The pause gives a
  // picture that does not wait the time to show up.
  await new Promise((resolve) => setTimeout(resolve, 100))
  expect(image()).toBeNull()
  target.scrollIntoView()
  // Once in view it is not left to the browser's own lazy loading.
  await expect.poll(() => image()?.loading).toBe('eager')
  target.remove()
})
