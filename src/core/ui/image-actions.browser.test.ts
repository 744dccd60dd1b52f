/*
 * Runs the two image actions on real elements, with a fake clock and a mocked connection state.
 * `waiting` puts `imageDeadline` on an image that claims never to be complete, then the tests move
 * the clock and look for `error` events. The flag `lost` is what `connectivity.unreachable`
 * answers at the moment it is read, and `stop` ends the action started last.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { connectivity } from '../app/connectivity.svelte.ts'
import { serverBase } from '../app/server.ts'
import { DEFAULT_DEADLINE_MS } from '../plain/deadline.ts'
import { imageDeadline, posterImage } from './image-actions.ts'

const own = `${serverBase()}/api/v1/img/a?w=64`
let lost = true
let stop: (() => void) | undefined

beforeEach(() => {
  vi.useFakeTimers()
  vi.spyOn(connectivity, 'confirmLoss').mockResolvedValue()
  vi.spyOn(connectivity, 'unreachable', 'get').mockImplementation(() => lost)
})
afterEach(() => {
  stop?.()
  vi.useRealTimers()
})

function waiting(address: string) {
  const image = new Image()
  const failed = vi.fn()
  image.addEventListener('error', failed)
  // An image without a source reports itself complete, and the action starts no timer for such a
  // one. The own property hides that answer.
  Object.defineProperty(image, 'complete', { value: false, configurable: true })
  const action = imageDeadline(image, address)
  stop = () => action?.destroy?.()
  return { image, failed, update: (next: string) => action?.update?.(next) }
}

test('an image fails only once the loss of the server is confirmed', async () => {
  lost = false
  const slow = waiting(own)
  await vi.advanceTimersByTimeAsync(DEFAULT_DEADLINE_MS)
  // The deadline alone fails nothing: it only asks for the confirmation, and `unreachable` decides
  // afterwards.
  expect(connectivity.confirmLoss).toHaveBeenCalledOnce()
  expect(slow.failed).not.toHaveBeenCalled()

  lost = true
  const gone = waiting(own)
  await vi.advanceTimersByTimeAsync(DEFAULT_DEADLINE_MS - 1)
  expect(gone.failed).not.toHaveBeenCalled()
  await vi.advanceTimersByTimeAsync(1)
  expect(gone.failed).toHaveBeenCalledOnce()
})

test('images of other servers, loaded ones and replaced ones are left alone', async () => {
  const foreign = waiting('https://elsewhere.example/a.png')
  const loaded = waiting(own)
  // The event alone has to clear the timer here, since `complete` goes on saying false.
  loaded.image.dispatchEvent(new Event('load'))
  const replaced = waiting(own)
  await vi.advanceTimersByTimeAsync(DEFAULT_DEADLINE_MS / 2)
  // A new address starts the deadline over, so this image fails after one and a half deadlines,
  // not after one.
  replaced.update(`${own}&again`)
  await vi.advanceTimersByTimeAsync(DEFAULT_DEADLINE_MS / 2)
  for (const { failed } of [foreign, loaded, replaced]) expect(failed).not.toHaveBeenCalled()
  await vi.advanceTimersByTimeAsync(DEFAULT_DEADLINE_MS / 2)
  expect(replaced.failed).toHaveBeenCalledOnce()
})

test('a stored picture is released when another one takes its place', () => {
  const revoke = vi.spyOn(URL, 'revokeObjectURL')
  const image = new Image()
  const action = posterImage(image, { data: new Uint8Array([1]), type: 'image/png' })
  const first = image.src
  expect(first).toMatch(/^blob:/)
  // The action compares the data by identity, so a new array counts as another picture.
  action?.update?.({ data: new Uint8Array([2]), type: 'image/png' })
  expect(revoke).toHaveBeenLastCalledWith(first)
  const second = image.src
  action?.destroy?.()
  expect(revoke).toHaveBeenLastCalledWith(second)
  expect(image.hasAttribute('src')).toBe(false)
})
