/*
 * Drives `longPress` on a real link with a fake clock and synthetic events, and reads the result
 * from the shared `itemMenu`. Each test gets a fresh card, whose action asks for `asked` at the
 * moment of opening, so a test can withdraw the request midway. `followed` counts the clicks that
 * reach the link.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { itemMenu } from './item-menu.svelte.ts'
import { longPress } from './long-press.ts'
import type { ItemMenuRequest } from './menu-subject.ts'

const request: ItemMenuRequest = { subject: { id: 'f', kind: 'film', name: 'F' } }
let card: HTMLAnchorElement
let asked: ItemMenuRequest | undefined
let stop: () => void
/**
 * Preventing the default keeps the page from navigating when a click does get through.
 */
const followed = vi.fn((event: Event) => event.preventDefault())

beforeEach(() => {
  vi.useFakeTimers()
  card = document.createElement('a')
  card.href = '#'
  card.append(document.createElement('input'))
  card.addEventListener('click', followed)
  document.body.append(card)
  asked = request
  itemMenu.request = undefined
  followed.mockClear()
  const action = longPress(card, () => asked)
  stop = () => action?.destroy?.()
})
afterEach(() => {
  stop()
  card.remove()
  vi.useRealTimers()
})

const pointer = (type: string, x = 0, pointerType = 'touch') =>
  card.dispatchEvent(new PointerEvent(type, { pointerType, clientX: x }))
/** Of a finger or a mouse; keys click without a count. */
const click = () => card.dispatchEvent(new MouseEvent('click', { bubbles: true, cancelable: true, detail: 1 }))
const key = (init: KeyboardEventInit, target: Element = card) =>
  target.dispatchEvent(new KeyboardEvent('keydown', { bubbles: true, cancelable: true, ...init }))

/** Whether the menu has opened since the last look. */
const opened = () => {
  // The state is raw, so the very same object comes back and identity is enough; clearing it makes
  // the next look report only a new opening.
  const open = itemMenu.request === request
  itemMenu.request = undefined
  return open
}

test('a held finger opens the menu once, and its end does not follow the link', () => {
  pointer('pointerdown')
  vi.advanceTimersByTime(499)
  expect(opened()).toBe(false)
  vi.advanceTimersByTime(1)
  expect(opened()).toBe(true)
  // The platform's own long press follows at once.
  card.dispatchEvent(new MouseEvent('contextmenu', { cancelable: true }))
  expect(opened()).toBe(false)
  click()
  expect(followed).not.toHaveBeenCalled()
  pointer('pointerdown')
  click()
  expect(followed).toHaveBeenCalledTimes(1)
})

test('a click that never came does not cost the next one', () => {
  pointer('pointerdown')
  vi.advanceTimersByTime(1000)
  // A mouse press starts no hold but still begins a new press, so its click must count although
  // the finger's click never came.
  pointer('pointerdown', 0, 'mouse')
  click()
  pointer('pointerdown', 100)
  vi.advanceTimersByTime(1000)
  key({ key: 'Enter' })
  card.click()
  expect(followed).toHaveBeenCalledTimes(2)
})

test('a finger that scrolls opens nothing', () => {
  pointer('pointerdown')
  // Exactly 10 px still counts as steady, since only a distance above 10 cancels the hold; 11 px
  // does.
  pointer('pointermove', 10)
  vi.advanceTimersByTime(500)
  expect(opened()).toBe(true)
  // Gets past the 600 ms pause after an opening, so that only the movement can explain why nothing
  // opens next.
  vi.advanceTimersByTime(600)
  pointer('pointerdown')
  pointer('pointermove', 11)
  vi.advanceTimersByTime(500)
  expect(opened()).toBe(false)
})

test('without a request nothing opens, and the press is over all the same', () => {
  // The press is dropped before the request is asked for, so the click is swallowed even though no
  // menu comes.
  asked = undefined
  pointer('pointerdown')
  vi.advanceTimersByTime(500)
  click()
  expect([opened(), followed.mock.calls.length]).toEqual([false, 0])
})

test('the menu keys work on the card itself only', () => {
  const keys: [KeyboardEventInit, boolean][] = [
    [{ key: 'm' }, true],
    [{ key: 'M' }, true],
    [{ key: 'ContextMenu', shiftKey: true }, true],
    [{ key: 'M', shiftKey: true }, false],
    [{ key: 'm', ctrlKey: true }, false],
  ]
  for (const [init, opens] of keys) {
    vi.advanceTimersByTime(600)
    key(init)
    expect(opened(), JSON.stringify(init)).toBe(opens)
  }
  vi.advanceTimersByTime(600)
  // The key bubbles up from the field to the card, where its target gives it away: typing an "m"
  // must not open the menu.
  key({ key: 'm' }, card.querySelector('input') as Element)
  expect(opened()).toBe(false)
})
