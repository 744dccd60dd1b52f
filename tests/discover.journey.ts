/*
 * Walks the discover screen in a real browser, once with two accounts and once with the keys of a
 * remote. The first journey keeps two pages open at once and follows a request from the phone that
 * makes it to the page that declines it, then the reason back to the phone. The second opens lists
 * and a title step by step, and checks after each step which element holds the focus.
 */
import { describe, expect } from 'vitest'
import { it } from './app.ts'
import { focusIsOn, press } from './remote.ts'

describe('discover', () => {
  it('takes a wish from the search to the approver, and the answer back', async ({ house, visit }) => {
    house.control.holdRequests(true)
    const olga = await visit({ as: 'olga@orvan.test', device: 'phone' })
    const anna = await visit({ as: 'anna@orvan.test' })
    // The approver's page is open before the wish is made and is not reloaded, so the badge has to
    // change while it is shown.
    await anna.goto('requests?tab=approvals')
    const badge = anna.locator('[data-nav=requests] .badge')
    // The starting number is read, not assumed: with 2 on the badge the journey expects "3" after
    // the request and "2" again after the decline.
    const before = Number(await badge.textContent())

    await olga.goto('discover')
    await olga.getByRole('searchbox').fill('from')
    await olga.getByText(/titles found/).waitFor()
    // Leaves out cards marked as in the library and cards that show a state, because the Request
    // button is needed next.
    const card = olga.locator('[data-testid=discover-card]:not([data-in-library], :has([data-state]))').first()
    const name = await card.locator('.name').textContent()
    await card.click()
    await olga.getByRole('button', { name: 'Request', exact: true }).click()
    await olga.getByRole('status', { name: 'Request status' }).waitFor()
    await olga.locator('[data-nav=requests]').click()

    await expect.poll(() => badge.textContent()).toBe(String(before + 1))
    await anna.getByRole('button', { name: `Decline the request for ${name}` }).click()
    await anna.getByRole('textbox', { name: 'Reason' }).fill('Next month')
    await press(anna, 'Enter')
    await olga.getByText('Reason: Next month', { exact: true }).waitFor()
    await expect.poll(() => badge.textContent()).toBe(String(before))
  })

  it('is walked with a remote, from the first row to all of it and back', async ({ visit }) => {
    const page = await visit({ as: 'olga@orvan.test', device: 'tv' })
    await page.goto('discover?type=series')
    const cards = page.getByTestId('discover-card')
    await focusIsOn(page.getByRole('region', { name: 'Trending series' }).getByTestId('discover-card').first())

    const all = page.getByRole('link', { name: 'See all: Trending series' })
    await all.focus()
    await press(page, 'Enter')
    await page.getByText(/titles found/).waitFor()
    await focusIsOn(cards.first())
    await page.getByRole('button', { name: 'Show more' }).focus()
    await press(page, 'Enter')
    // Positions count from 1, so 13 is the card after the first twelve, where the focus has to
    // land once more are shown.
    const thirteenth = page.locator('[aria-posinset="13"] a')
    await focusIsOn(thirteenth)

    await press(page, 'Enter')
    await focusIsOn(page.getByRole('link', { name: /^Watch \d/ }))
    await press(page, 'Escape')
    await focusIsOn(thirteenth)

    await press(page, 'Escape')
    await focusIsOn(all)
    await expect.poll(() => page.title()).toBe('Discover — Orvan')
  })
})
