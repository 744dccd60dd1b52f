/*
 * Measures whether the layout holds for people who enlarge it, either by zoom, imitated with a
 * small viewport, or by a larger font size set in the browser. One helper looks for controls
 * hidden under something else; the other checks follow the sidebar through changes of size and
 * compare the width of content with the room it has.
 */
import type { Page } from 'playwright-core'
import { describe, expect } from 'vitest'
import { it } from './app.ts'

const as = 'anna@orvan.test'
/** What 400 % leaves of 1280 × 1024. */
const MAGNIFIED = { width: 320, height: 256 }
const WHOLE = { width: 1280, height: 1024 }

/** Takes the focus through the page, and names what is then not wholly in view. */
const coveredControls = (page: Page) =>
  page.locator('main :is(button, input):enabled').evaluateAll((controls) =>
    controls
      .filter((control) => {
        // Focus scrolls the control into view, so each one is measured where a keyboard user would
        // meet it.
        control.focus()
        const { left, top, bottom } = control.getBoundingClientRect()
        // Probes three heights near the left edge: a control from 100 to 140 is tested at 101, 120
        // and 139. One miss is enough to report it.
        return [top + 1, (top + bottom) / 2, bottom - 1].some((y) => {
          const hit = document.elementFromPoint(left + 10, y)
          // Null means the point lies outside the viewport. A child, such as an icon, or an
          // ancestor at that point does not count as a cover.
          return !hit || !(control.contains(hit) || hit.contains(control))
        })
      })
      .map((control) => control.ariaLabel ?? control.textContent),
  )

describe('at 400 % zoom', () => {
  it('nothing lies over the controls of the subtitle style', async ({ visit }) => {
    const page = await visit({ as })
    await page.setViewportSize(MAGNIFIED)
    await page.goto('settings/subtitles')
    // The helper does not wait, and a page without controls would pass as an empty list.
    await page.getByRole('button', { name: 'Back to Classic' }).waitFor()
    expect(await coveredControls(page)).toEqual([])
  })

  it('nothing lies over the cleanup once a title is ticked', async ({ visit }) => {
    const page = await visit({ as })
    await page.setViewportSize(MAGNIFIED)
    await page.goto('admin/cleanup')
    await page.getByRole('checkbox').first().check()
    await page.getByRole('button', { name: 'Delete now' }).waitFor()
    expect(await coveredControls(page)).toEqual([])
  })

  it('the rail of an open page makes room, and comes back as the viewer had it', async ({ visit }) => {
    const page = await visit({ as })
    const open = page.getByRole('button', { name: 'Collapse sidebar' })
    const collapsed = page.getByRole('button', { name: 'Expand sidebar' })
    await page.setViewportSize(WHOLE)
    await page.goto('friends')
    await open.waitFor()
    await page.setViewportSize(MAGNIFIED)
    // A look at the words there is no choice for a wide window.
    await collapsed.click()
    // Each click waits for a button of that name, and so also proves the state before it.
    await open.click()
    await collapsed.waitFor()
    await page.setViewportSize(WHOLE)
    // Still open here: collapsing it in the narrow window has not touched the wide one.
    await open.click()
    await collapsed.waitFor()
    await page.setViewportSize(MAGNIFIED)
    await collapsed.click()
    await open.waitFor()
    await page.setViewportSize(WHOLE)
    await collapsed.waitFor()
    expect(await page.evaluate(() => localStorage.getItem('orvan.sidebar'))).toBe('collapsed')
  })
})

it('text of twice the size widens neither a phone nor the rail', async ({ visit }) => {
  for (const device of ['phone', 'desktop'] as const) {
    const page = await visit({ as, device })
    const browser = await page.context().newCDPSession(page)
    // Twice the usual 16 pixels, set before the page loads.
    await browser.send('Page.setFontSizes', { fontSizes: { standard: 32 } })
    await page.goto('home')
    await page.getByRole('link', { name: /^Requests/ }).waitFor()
    // Content of 402 pixels in a box of 390 gives 12; zero means that everything fits.
    const excess = await page
      .locator('html, nav, nav .label')
      .evaluateAll((parts) => parts.map((part) => part.scrollWidth - part.clientWidth))
    expect(Math.max(...excess), device).toBe(0)
    await page.goto('series/atlas-of-the-deep')
    await page.getByRole('link', { name: 'Watch 1×01' }).first().waitFor()
    expect(
      await page.evaluate(() => document.documentElement.scrollWidth - document.documentElement.clientWidth),
      device,
    ).toBe(0)
  }
})
