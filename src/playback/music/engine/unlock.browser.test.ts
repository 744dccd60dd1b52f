/*
 * Checks in a real browser that the sound lock retries after a refusal and stops once silence has
 * played.
 */
import { expect, onTestFinished, test, vi } from 'vitest'
import { userEvent } from 'vitest/browser'
import { SoundLock } from './unlock.ts'

test('silence that was refused is tried again, and is paused but not unloaded once it plays', async () => {
  await userEvent.click(document.body)
  // The wait for the clip does not run out, however slowly it loads.
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] })
  onTestFinished(() => void vi.useRealTimers())
  const element = new Audio()
  const lock = new SoundLock()
  const refused = Promise.reject(new DOMException('no gesture', 'NotAllowedError'))
  // Only the first call is refused; later ones reach the real element.
  const play = vi.spyOn(element, 'play').mockReturnValueOnce(refused)
  lock.open([element])
  await refused.catch(() => {})

  lock.open([element])
  expect(play).toHaveBeenCalledTimes(2)
  await lock.untilClipLoaded()
  expect([element.paused, element.hasAttribute('src')]).toEqual([true, true])

  // The count stays at two, since an open lock returns before it plays anything.
  lock.open([element])
  expect(play).toHaveBeenCalledTimes(2)
})
