import { expect, onTestFinished, test, vi } from 'vitest'
import { userEvent } from 'vitest/browser'
import { unlockSound, untilClipLoaded } from './unlock.ts'

test('silence that was refused is tried again, and is paused but not unloaded once it plays', async () => {
  await userEvent.click(document.body)
  // The wait for the clip does not run out, however slowly it loads.
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] })
  onTestFinished(() => void vi.useRealTimers())
  const element = new Audio()
  const refused = Promise.reject(new DOMException('no gesture', 'NotAllowedError'))
  const play = vi.spyOn(element, 'play').mockReturnValueOnce(refused)
  unlockSound([element])
  await refused.catch(() => {})

  unlockSound([element])
  expect(play).toHaveBeenCalledTimes(2)
  await untilClipLoaded()
  expect([element.paused, element.hasAttribute('src')]).toEqual([true, true])

  unlockSound([element])
  expect(play).toHaveBeenCalledTimes(2)
})
