/*
 * Arranges the home screen, walks it with a remote and returns to it from a title. The headings
 * read from the page serve as the measure for the stored layout and for the order in which the
 * arrows pass through the rows.
 */
import type { Page } from 'playwright-core'
import { describe, expect } from 'vitest'
import { it } from './app.ts'
import { focusIsOn, press, pressOn } from './remote.ts'

const headings = (page: Page) => page.locator('main section h2').allTextContents()

describe('home', () => {
  it('keeps the layout that the user gave it', async ({ visit }) => {
    const page = await visit({ as: 'daniel@orvan.test', device: 'phone' })
    await page.goto('home')
    const customize = page.getByRole('button', { name: 'Customize' })
    await customize.click()
    await page.getByRole('button', { name: 'Hide Friends are watching' }).click()
    await page.getByRole('button', { name: 'Move New in music up' }).click()
    await page.getByRole('button', { name: 'Done' }).click()
    await page.getByRole('heading', { name: 'Friends are watching' }).waitFor({ state: 'detached' })

    await page.reload()
    await customize.waitFor()
    const rows = await headings(page)
    expect(rows).not.toContain('Friends are watching')
    // Compares the order only, because other rows may stand between the two.
    expect(rows.indexOf('New in music')).toBeLessThan(rows.indexOf('Because you watched'))
    // This server sends a row that the client has no name for.
    expect(rows.filter((name) => name.includes('.'))).toEqual([])
  })

  it('is reached with the arrows of a remote, from the title to go on with into every row', async ({ visit }) => {
    const page = await visit({ as: 'daniel@orvan.test', device: 'tv', locale: 'ru' })
    await page.goto('home')
    await page.getByRole('button', { name: 'Настроить' }).waitFor()
    await page.getByRole('link', { name: 'Главная' }).focus()
    await page.keyboard.press('ArrowRight')
    // Names the row that holds the focus by its heading, or gives undefined when the focus is
    // outside a section.
    const focused = () =>
      page.evaluate(() => document.activeElement?.closest('section')?.querySelector('h2')?.textContent)
    const way = [await focused()]
    for (let press = 0; press < 20; press++) {
      await page.keyboard.press('ArrowDown')
      const row = await focused()
      // Steps that stay within a row are noted once: A, A, B becomes A, B. A row that is skipped
      // or visited out of order makes the list differ from the headings. Twenty presses have to be
      // enough to reach the last row.
      if (row && row !== way.at(-1)) way.push(row)
    }
    expect(way).toEqual(await headings(page))
  })

  it('comes back from a card of a further page with the focus in sight, in the same row', async ({ visit }) => {
    const page = await visit({ as: 'daniel@orvan.test', device: 'tv' })
    await page.goto('home')
    const row = page.getByRole('region', { name: 'New in films' })
    await pressOn(row.getByRole('button', { name: 'Show more' }))
    // Counted from 0, so this is the thirteenth link, the first of the cards that were added.
    await focusIsOn(row.getByRole('link').nth(12))
    await press(page, 'ArrowRight', 'Enter')
    await page.waitForURL('**/film/*')
    await page.goBack()
    const last = row.getByRole('link').last()
    await focusIsOn(last)
    // Looks at what is drawn at the middle of the card. A card at 100 that is 200 wide is probed
    // at 200. Outside the window nothing is found there, and under another element that element is
    // found, so both cases give false.
    const isInSight = (card: Element) => {
      const { left, top, width, height } = card.getBoundingClientRect()
      return card.contains(document.elementFromPoint(left + width / 2, top + height / 2))
    }
    expect(await last.evaluate(isInSight)).toBe(true)
  })
})
