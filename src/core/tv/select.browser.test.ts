/*
 * Opens a drop-down list through the focus engine with key presses and reads the popup that takes
 * the place of the browser's own. Before each test a list with 2024 selected is registered and
 * focused, and its input and change events are recorded in `changes`. The tests wait until the
 * current option has the focus before they press on, then compare what was recorded.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { userEvent } from 'vitest/browser'
import * as engine from './engine.ts'
import { focus, useEngine } from './focus.ts'

useEngine(engine)
const { focusable, onKeydown } = engine

let list: HTMLSelectElement
let control: ReturnType<typeof focusable>
const changes: string[] = []

beforeEach(() => {
  document.body.innerHTML = `
    <select>
      <option value="">Any year</option>
      <option value="2024" selected>2024</option>
      <optgroup label="Older" disabled><option value="1999">1999</option></optgroup>
      <option value="1922">1922</option>
    </select>`
  list = document.querySelector('select') as HTMLSelectElement
  changes.length = 0
  for (const name of ['input', 'change']) list.addEventListener(name, () => changes.push(`${name} ${list.value}`))
  control = focusable(list, { group: 'main', id: 'year' })
  focus.focusItem('year')
  addEventListener('keydown', onKeydown)
})

afterEach(async () => {
  removeEventListener('keydown', onKeydown)
  control.destroy()
  // Destroying the control closes a popup still open for its list; the next test must not find
  // that dialog.
  await vi.waitFor(() => expect(document.querySelector('dialog')).toBeNull())
})

/** A key that does nothing in between says that each press is meant. */
const press = (key: string) => userEvent.keyboard(`{Shift}{${key}}`)
const active = () => document.activeElement?.textContent?.trim()
const popup = () => [...document.querySelectorAll('dialog button')].map((button) => button.textContent?.trim())

test('OK offers the usable options, the arrows choose one, the list tells of it like the browser', async () => {
  await press('Enter')
  await vi.waitFor(() => expect(active()).toBe('2024'))
  expect(popup()).toEqual(['Any year', '2024', '1922', 'Cancel'])
  await press('ArrowDown')
  await press('Enter')
  await vi.waitFor(() => expect(document.activeElement).toBe(list))
  // 1922 is at position 2 in the popup but at index 3 in the list, where the disabled 1999 still
  // counts. The popup keeps both, so the right option is set.
  expect(changes).toEqual(['input 1922', 'change 1922'])
})

test('the chosen option, Cancel and Back change nothing', async () => {
  // Enter picks 2024, which is already selected; two steps down from it, past 1922, lies Cancel.
  for (const keys of [['Enter'], ['ArrowDown', 'ArrowDown', 'Enter'], ['Escape']]) {
    await press('Enter')
    await vi.waitFor(() => expect(active()).toBe('2024'))
    for (const key of keys) await press(key)
    await vi.waitFor(() => expect(document.activeElement).toBe(list))
  }
  expect(changes).toEqual([])
})

test('a held OK opens the popup and chooses nothing in it', async () => {
  const hold = () =>
    document.activeElement?.dispatchEvent(
      new KeyboardEvent('keydown', { key: 'Enter', repeat: true, bubbles: true, cancelable: true }),
    )
  hold()
  expect(popup()).toEqual([])
  await press('Enter')
  await vi.waitFor(() => expect(active()).toBe('2024'))
  hold()
  // Three usable options and Cancel make four buttons, so the popup is still open.
  expect(popup()).toHaveLength(4)
})

test('a list that changed under the popup is not touched, one that left takes the popup with it', async () => {
  await press('Enter')
  await vi.waitFor(() => expect(active()).toBe('2024'))
  // Without the first option 1922 moves from index 3 to 2. The index noted at opening no longer
  // leads to it, and the choice is dropped.
  list.options[0]?.remove()
  await press('ArrowDown')
  await press('Enter')
  expect(changes).toEqual([])

  await press('Enter')
  await vi.waitFor(() => expect(active()).toBe('2024'))
  control.destroy()
  await vi.waitFor(() => expect(popup()).toEqual([]))
})
