/*
 * Checks where the focus lands when its control goes, or when no control is left to take it. The
 * remote's real engine is connected once for all tests, while each test turns on `device.tv` for
 * itself. The flag, the key listener and the page's content are cleared afterwards.
 */
import { afterEach, expect, test, vi } from 'vitest'
import { userEvent } from 'vitest/browser'
import { device } from '../tv/device.ts'
import * as engine from '../tv/engine.ts'
import { useEngine } from '../tv/focus.ts'
import { restFocusOn } from './in-place.ts'

useEngine(engine)

afterEach(() => {
  Object.assign(device, { tv: false })
  removeEventListener('keydown', engine.onKeydown)
  document.body.replaceChildren()
})

test('after a pressed control has gone, the remote goes on with what is there now', async () => {
  Object.assign(device, { tv: true })
  addEventListener('keydown', engine.onKeydown)
  document.body.innerHTML = `
    <style>button { display: block }</style>
    <button>Top</button>
    <section><h2>Devices</h2><button>Gone</button><button>Remove</button><button>Rename</button></section>`
  const [heading] = document.getElementsByTagName('h2')
  const buttons = [...document.querySelectorAll('button')]
  const registered = buttons.map((button) => engine.focusable(button, { group: 'main' }))
  const [, gone, remove] = buttons
  const removed = vi.fn()
  remove?.addEventListener('click', removed)

  gone?.focus()
  gone?.remove()
  // No button left in the section counts as harmless, so the search stops at the section and the
  // focus rests on its heading.
  await expect.poll(() => document.activeElement).toBe(heading)
  // The key that pressed it may still be down.
  await userEvent.keyboard('{Enter}')
  expect(removed).not.toHaveBeenCalled()
  await userEvent.keyboard('{ArrowDown}')
  expect(document.activeElement).toBe(remove)
  // The heading stopped being a stop when it lost the focus, so the way up leads past it.
  await userEvent.keyboard('{ArrowUp}{ArrowUp}')
  expect(document.activeElement?.textContent).toBe('Top')
  for (const { destroy } of registered) destroy()
})

test('what stands in a stop rests on that, or the next arrow would only lead there', async () => {
  Object.assign(device, { tv: true })
  document.body.innerHTML = '<section data-stop tabindex="-1"><div>Recent errors</div></section>'
  // With a remote, `rest` prefers the closest `data-stop` around the place to the place itself.
  await restFocusOn(document.querySelector('div'))
  expect(document.activeElement?.tagName).toBe('SECTION')
})
