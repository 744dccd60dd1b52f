/*
 * Renders the sheet in a real browser and checks how it closes, holds its scroll position and
 * hands the focus back. Most tests first make an opener button that has the focus, render the
 * sheet, and look after unmounting where the focus went. For the TV, the methods of the shared
 * `focus` object are replaced by mocks, which record the calls and decide which group can take the
 * focus.
 */
import { createRawSnippet } from 'svelte'
import { afterEach, expect, test, vi } from 'vitest'
import { page, userEvent } from 'vitest/browser'
import { render } from 'vitest-browser-svelte'
import { focus } from '../tv/focus.ts'
import { holdFocus } from './in-place.ts'
import Sheet from './Sheet.svelte'

const children = createRawSnippet(() => ({ render: () => '<input aria-label="Name">' }))

/**
 * Takes the focus as it is made, so of several openers the last one has it.
 */
function opener(): HTMLButtonElement {
  const button = document.createElement('button')
  button.textContent = 'Open'
  document.body.append(button)
  button.focus()
  return button
}

// These buttons stand directly in the body, outside what is rendered, so they are removed by hand.
afterEach(() => {
  for (const button of document.querySelectorAll('body > button')) button.remove()
})

const dialog = () => page.getByRole('dialog', { name: 'Rename' })

test('asks its owner to close and gives the focus back', async () => {
  const button = opener()
  const onclose = vi.fn()
  const sheet = await render(Sheet, { title: 'Rename', onclose, children })
  await expect.element(page.getByRole('textbox')).toHaveFocus()
  for (let press = 1; press <= 3; press++) {
    await userEvent.keyboard('{Escape}')
    await expect.poll(() => onclose.mock.calls.length).toBe(press)
    // The owner did not remove it: it stays, also where the browser insists on closing.
    await expect.element(dialog()).toBeVisible()
  }
  await sheet.unmount()
  expect(document.activeElement).toBe(button)
})

// Both clicks hit the dialog itself, as when a drag out of a field ends beside it. Only where the
// pointer went down tells them apart.
test('a click beside it closes, a selection dragged out of a field does not', async () => {
  const onclose = vi.fn()
  await render(Sheet, { title: 'Rename', onclose, children })
  const element = dialog().element()
  const down = (target: Element) => target.dispatchEvent(new PointerEvent('pointerdown', { bubbles: true }))
  const click = () => element.dispatchEvent(new MouseEvent('click', { bubbles: true }))
  down(page.getByRole('textbox').element())
  click()
  expect(onclose).not.toHaveBeenCalled()
  down(element)
  click()
  expect(onclose).toHaveBeenCalledOnce()
})

test.for([300, 5000])('where %d pixels of rows are taken out of a steady one, nothing else moves', async (height) => {
  const rows = createRawSnippet(() => ({ render: () => `<p style="height: ${height}px">Rows</p>` }))
  await render(Sheet, { title: 'Rename', onclose() {}, steady: true, children: rows })
  const sheet = dialog().element()
  const top = () => Math.round(sheet.getBoundingClientRect().top)
  // While it still slides in, its top would change by itself.
  await Promise.all(sheet.getAnimations().map(({ finished }) => finished))
  // Scrolled as far down as it goes, where losing 100 px of rows would otherwise pull the content
  // or the sheet along.
  sheet.scrollTop = height
  const before = [top(), sheet.scrollTop]
  await new Promise(requestAnimationFrame)
  await new Promise(requestAnimationFrame)
  const list = page.getByText('Rows').element() as HTMLElement
  list.style.height = `${height - 100}px`
  expect([top(), sheet.scrollTop]).toEqual(before)
})

test('on a TV it holds the focus, answers Back and returns to where the user was', async () => {
  const release = vi.fn()
  const forget = vi.fn()
  let back: (() => boolean) | undefined
  vi.spyOn(focus, 'current', 'get').mockReturnValue({ group: 'grid' } as typeof focus.current)
  const trap = vi.spyOn(focus, 'pushTrap').mockReturnValue(release)
  vi.spyOn(focus, 'pushBack').mockImplementation((handler) => {
    back = handler
    return forget
  })
  // "grid", where the user was, can't take the focus any more, so the sheet has to fall back on
  // "main".
  const focusGroup = vi.spyOn(focus, 'focusGroup').mockImplementation((group) => group !== 'grid')
  const button = opener()
  const onclose = vi.fn()
  const sheet = await render(Sheet, { title: 'Rename', group: 'pin', onclose, children })

  expect(trap).toHaveBeenCalledWith('pin')
  await expect.poll(() => focusGroup.mock.calls).toEqual([['pin']])
  expect(back?.()).toBe(true)
  expect(onclose).toHaveBeenCalledOnce()

  // With the opener gone, only the groups are left to return to.
  button.remove()
  await sheet.unmount()
  expect(release).toHaveBeenCalledOnce()
  expect(forget).toHaveBeenCalledOnce()
  expect(focusGroup.mock.calls).toEqual([['pin'], ['grid'], ['main']])
})

test('on a TV it leaves the focus to an action that has asked in it and is still at work', async () => {
  vi.spyOn(focus, 'current', 'get').mockReturnValue({ group: 'grid' } as typeof focus.current)
  // `elsewhere` is declared further down, but is read only when the sheet asks for the group.
  vi.spyOn(focus, 'focusGroup').mockImplementation((group) => {
    if (group === 'grid') elsewhere.focus()
    return true
  })
  const elsewhere = opener()
  // Made last, so that it has the focus when `holdFocus` is called.
  const save = opener()
  const giveBack = holdFocus()
  save.disabled = true
  // The browser takes the focus from a disabled button a little later, and the sheet must open
  // after that.
  await expect.poll(() => document.activeElement).toBe(document.body)
  const sheet = await render(Sheet, { title: 'Rename', onclose() {}, children })
  await sheet.unmount()
  save.disabled = false
  giveBack()
  await expect.poll(() => document.activeElement).toBe(save)
})
