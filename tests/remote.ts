import type { Locator, Page } from 'playwright-core'
import { expect } from 'vitest'

/** Nobody answers a question before it is drawn. */
const isDrawn = (page: Page) =>
  page.evaluate(() => new Promise((resolve) => requestAnimationFrame(() => requestAnimationFrame(resolve))))

/** Faster than any thumb: a key that does nothing between two presses says that the second one is meant. */
export async function press(page: Page, ...keys: string[]): Promise<void> {
  for (const key of keys) {
    if (key === 'Enter') {
      await isDrawn(page)
      await page.keyboard.press('Shift')
    }
    await page.keyboard.press(key)
  }
}

/** The same on a control that the remote need not walk to. */
export async function pressOn(control: Locator): Promise<void> {
  await control.focus()
  await press(control.page(), 'Enter')
}

const hasFocus = (control: Locator) => control.evaluate((element) => element === document.activeElement)

export const focusIsOn = (control: Locator) => expect.poll(() => hasFocus(control)).toBe(true)

/** Presses Down until the control has the focus; fails where the remote gets stuck or passes it. */
export async function walkDownTo(control: Locator): Promise<void> {
  for (let presses = 0; presses < 20 && !(await hasFocus(control)); presses++) await press(control.page(), 'ArrowDown')
  await focusIsOn(control)
}
