/*
 * Renders the shared controls in a real browser and checks what a user or a screen reader gets
 * from them: names, descriptions, states, focus, width and contrast. Most tests render one
 * component, act on it or change its props with `rerender`, and poll until the page has followed.
 * Props left out of a `rerender` keep their values, which several tests rely on.
 */
import { createRawSnippet } from 'svelte'
import { expect, test, vi } from 'vitest'
import { page, userEvent } from 'vitest/browser'
import { render } from 'vitest-browser-svelte'
import { prefer } from '../testing/prefer.ts'
import AttemptLine from './AttemptLine.svelte'
import Button from './Button.svelte'
import Card from './Card.svelte'
import Chip from './Chip.svelte'
import Choice from './Choice.svelte'
import Field from './Field.svelte'
import Row from './Row.svelte'
import Switch from './Switch.svelte'
import Tabs from './Tabs.svelte'

/**
 * A raw snippet must render a single root element, so the content is wrapped in a span; markup in
 * it is kept as markup.
 */
const text = (content: string) => createRawSnippet(() => ({ render: () => `<span>${content}</span>` }))

test('a field is named by its label alone; an error takes the place of the hint', async () => {
  const view = await render(Field, { label: 'Name', hint: 'Friends see it', name: 'who' })
  const input = page.getByRole('textbox', { name: 'Name', exact: true })
  await expect.element(input).toHaveAccessibleDescription('Friends see it')
  // The hint is still set and only hidden by the error, so clearing the error below brings it back
  // without passing it again.
  await view.rerender({ error: 'Too long' })
  await expect.element(page.getByRole('alert')).toHaveTextContent('Too long')
  await expect.element(input).toHaveAccessibleDescription('Too long')
  await expect.element(input).toBeInvalid()
  await view.rerender({ error: undefined })
  await expect.element(input).toHaveAccessibleDescription('Friends see it')
  await expect.element(input).toBeValid()
})

// The callbacks are mere spies that never write the value back, which is how a refusal looks to
// the control. It has to show its prop, not what the browser toggled on the press.
test('a refused switch or choice stays where it was', async () => {
  const onswitch = vi.fn()
  await render(Switch, { label: 'Tips', checked: false, onchange: onswitch })
  await page.getByRole('switch', { name: 'Tips' }).click()
  expect(onswitch).toHaveBeenCalledWith(true)
  await expect.element(page.getByRole('switch')).not.toBeChecked()

  const onchoice = vi.fn()
  const options = [6, 12].map((value) => ({ value, label: `${value}+` }))
  const view = await render(Choice, { label: 'Limit', options, value: 6, onchange: onchoice })
  await page.getByRole('radio', { name: '12+' }).click()
  expect(onchoice).toHaveBeenCalledWith(12)
  await expect.element(page.getByRole('radio', { name: '6+', exact: true })).toBeChecked()
  // Only the new prop moves the choice.
  await view.rerender({ value: 12 })
  await expect.element(page.getByRole('radio', { name: '12+' })).toBeChecked()
})

test('a busy button takes no presses, and one with an address is a link', async () => {
  const view = await render(Button, { busy: true, children: text('Save') })
  await expect.element(page.getByRole('button', { name: 'Save' })).toBeDisabled()
  await view.rerender({ busy: false, href: '/home' })
  await expect.element(page.getByRole('link', { name: 'Save' })).toHaveAttribute('href', '/home')
})

// Thirty tabs are far wider than the line, so later ones start outside it. Each Tab press must
// move on by one tab and scroll it in; after thirty presses the focus is on the last, Section 29,
// as they count from 0.
test('a key brings a tab that sticks out of its line wholly into view', async () => {
  const tabs = Array.from({ length: 30 }, (_, i) => ({ id: `${i}`, label: `Section ${i}` }))
  await render(Tabs, { label: 'Sections', tabs, chosen: '0', line: true, focusId: 'tabs', onchoose: vi.fn() })
  const edge = page.getByRole('tab').first().element().parentElement?.getBoundingClientRect().right ?? 0
  for (const _ of tabs) {
    await userEvent.keyboard('{Tab}')
    // The 4 pixels leave room for rounding and small overhangs at the edge.
    expect(document.activeElement?.getBoundingClientRect().right).toBeLessThan(edge + 4)
  }
  expect(document.activeElement?.textContent).toContain('Section 29')
})

test('a failure lies over the page until the next press, and the next failure does so again', async () => {
  // Each call builds a new attempt object, so a rerender brings a new failure even though `sticky`
  // stays true.
  const failure = (key: string) => ({ attempt: { failure: { key } }, sticky: true })
  const view = await render(AttemptLine, failure('saving'))
  // Looked up and measured anew at each call, so that polling sees the current style.
  const position = () => getComputedStyle(page.getByRole('alert').element().parentElement as Element).position
  expect(position()).toBe('sticky')
  await userEvent.keyboard('{ArrowDown}')
  await expect.poll(position).toBe('static')
  await view.rerender(failure('removing'))
  await expect.poll(position).toBe('sticky')
  // The first failure was let go by a key, this one by a pointer; both count as a press.
  await userEvent.click(document.body)
  await expect.poll(position).toBe('static')
})

// Eighty letters without a space offer no ordinary place to break, so the row must cut or break
// the word itself. A scroll width above the viewport's 360 would mean that the page can be moved
// sideways.
test('a long name makes no row wider than the phone', async () => {
  await page.viewport(360, 640)
  await render(Row, { title: 'W'.repeat(80), hint: 'Last seen just now', children: text('Rename') })
  await expect.element(page.getByText('WWW')).toBeVisible()
  expect(document.documentElement.scrollWidth).toBe(360)
})

test('a long name makes no card wider than the phone', async () => {
  await page.viewport(360, 640)
  await render(Card, { children: text(`<h3>${'W'.repeat(80)}</h3>`) })
  await expect.element(page.getByText('WWW')).toBeVisible()
  expect(document.documentElement.scrollWidth).toBe(360)
})

// Forced colours replace many of the author's colours, so a state shown by background alone can
// vanish. Comparing pixels before and after a change proves that a difference is still visible,
// whatever it looks like.
test('with a contrast theme of the system one sees what is on or chosen', async () => {
  // Reduced motion is asked for too, as a screenshot taken amid a transition would show neither
  // state.
  await prefer({ 'forced-colors': 'active', 'prefers-reduced-motion': 'reduce' })

  // Unsaved, the screenshot comes back as base64 text; it is decoded through a data URL and drawn
  // on a canvas to get at its bytes, four for each pixel.
  async function pixelsOf(role: string) {
    const shot = await page.screenshot({ element: page.getByRole(role), save: false })
    const picture = await createImageBitmap(await (await fetch(`data:image/png;base64,${shot}`)).blob())
    const { width, height } = picture
    const canvas = new OffscreenCanvas(width, height).getContext('2d') as OffscreenCanvasRenderingContext2D
    canvas.drawImage(picture, 0, 0)
    return [...canvas.getImageData(0, 0, width, height).data]
  }
  /** How much of the control looks clearly different after the change. */
  async function differenceOf(role: string, change: () => Promise<void>) {
    const before = await pixelsOf(role)
    await change()
    const after = await pixelsOf(role)
    // The share is of bytes, not pixels: a control of 100 by 50 has 20,000 of them, and above 0.02
    // means that more than 400 differ by over 64. An opaque pixel going from black to white counts
    // three of its four, since alpha stays the same.
    return before.filter((value, i) => Math.abs(value - (after[i] ?? 0)) > 64).length / before.length
  }

  const onchange = vi.fn()
  const tips = await render(Switch, { label: 'Tips', checked: true, onchange })
  expect(await differenceOf('switch', () => tips.rerender({ checked: false }))).toBeGreaterThan(0.02)
  // The earlier controls stay on the page, so each one is looked up by a role that the others
  // lack.
  const chip = await render(Chip, { chosen: true, children: text('4K') })
  expect(await differenceOf('button', () => chip.rerender({ chosen: false }))).toBeGreaterThan(0.02)
  const options = ['Only me', 'Friends'].map((label) => ({ value: label, label }))
  const choice = await render(Choice, { label: 'Who can see it', options, value: 'Only me', onchange })
  expect(await differenceOf('radiogroup', () => choice.rerender({ value: 'Friends' }))).toBeGreaterThan(0.02)
})
