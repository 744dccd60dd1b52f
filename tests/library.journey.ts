/*
 * Takes titles through the library: opened, watched, requested, listed and recommended, by pointer
 * and by remote. The journeys note a position, a count or an identity before they act, and compare
 * it after coming back. Where a step changes the very mark that a locator filters by, the element
 * is found again by its name or its id. Arrivals are set off on the server while the page is open,
 * so the screen has to follow without a reload.
 */
import type { Page } from 'playwright-core'
import { describe, expect } from 'vitest'
import type { CatalogueTitle } from '#discover/records.ts'
import { it } from './app.ts'
import { focusIsOn, press, pressOn, walkDownTo } from './remote.ts'

/**
 * Looks within the main area only, so that a button of the same name elsewhere in the frame is not
 * taken.
 */
const more = (page: Page) => page.getByRole('main').getByRole('button', { name: 'More', exact: true })

describe('the library', () => {
  it('leads from home to a title, marks it watched, and back to the same place', async ({ visit }) => {
    const page = await visit({ as: 'olga@orvan.test', device: 'phone' })
    await page.goto('home')
    const row = page.getByRole('region', { name: 'New in films' })
    // The locator skips watched cards, so it would point to a different card once this one is
    // marked. That is why the way back looks for the card by its name.
    const card = row.locator('[data-testid=home-card]:not(:has-text("Watched"))').nth(4)
    await card.scrollIntoViewIfNeeded()
    const name = await card.locator('.name').textContent()
    const place = () => page.evaluate(() => scrollY)
    // Where the card stands in the window and how far the page is scrolled are both needed:
    // together they show that the return is exact.
    const [left, before] = [await card.boundingBox(), await place()]
    expect(before).toBeGreaterThan(0)
    await card.click()

    await focusIsOn(page.getByRole('main', { name: name ?? '', exact: true }))
    await more(page).click()
    await page.getByRole('button', { name: 'Mark watched' }).click()
    // The menu is opened a second time to see that its entry has turned into the opposite, which
    // means that the mark was taken over.
    await more(page).click()
    await page.getByRole('button', { name: 'Mark unwatched' }).waitFor()
    expect(await page.title()).toBe(`${name} — Orvan`)
    await page.keyboard.press('Escape')

    await page.goBack()
    const seen = row.getByRole('link', { name: `Watched ${name}` })
    await seen.waitFor()
    await expect.poll(place).toBe(before)
    expect(await seen.boundingBox()).toEqual(left)
  })

  it('tells how much of a film has been watched, on its own page and in the list behind it', async ({ visit }) => {
    const page = await visit({ as: 'olga@orvan.test' })
    await page.request.put('api/v1/me/hints', { data: { enabled: false } })
    await page.goto('library/films')
    // A film without a watched mark or progress, so that whatever progress appears later comes
    // from this journey.
    const fresh = page.locator('a[data-testid=tile]:not(:has(.seen, .progress), [data-ref])').first()
    // Fixes the tile by its id, because the filter above stops matching it as soon as it shows
    // progress.
    const tile = page.locator(`a[data-id="${await fresh.getAttribute('data-id')}"]`)
    await tile.click()
    await page.getByRole('link', { name: 'Play', exact: true }).click()
    // Waits until the film is past a share of its length: with a duration of 6000 and a share of
    // 0.5, until the time is above 3000. Without a video both values are 0, and 0 is not above 0,
    // so it goes on waiting.
    const playsPast = (share: number) =>
      page.waitForFunction((wanted) => {
        const { currentTime = 0, duration = 0 } = document.querySelector('video') ?? {}
        return currentTime > duration * wanted
      }, share)
    await playsPast(0)
    // Leaves the player's screen but not the film: the video is still in the document and keeps
    // playing, and is moved to its middle from here.
    await page.goBack()
    await page.evaluate(() => {
      const video = document.querySelector('video')
      if (video) video.currentTime = video.duration / 2
    })
    await playsPast(0.5)
    await page.getByRole('button', { name: 'Close the player' }).click()
    await page.getByRole('link', { name: /^Continue from \d/ }).waitFor()
    await page.goBack()
    // Half of the film gives a value beginning with 0.5, and the few seconds played beyond the
    // middle do not change that digit.
    expect(await tile.locator('.progress').getAttribute('data-progress')).toMatch(/^0\.5/)
  })

  it('finds a title while its name is typed', async ({ visit }) => {
    const page = await visit({ as: 'daniel@orvan.test' })
    await page.goto('search')
    await page.getByRole('searchbox').pressSequentially('nosfer')
    await page.getByRole('main').getByRole('link', { name: 'Nosferatu' }).click()
    await page.getByRole('link', { name: 'Play' }).waitFor()
    await page.goBack()
    await page.getByRole('main').getByRole('link', { name: 'Nosferatu' }).waitFor()
    // The typed text must still be there after the way back, along with its results.
    expect(await page.getByRole('searchbox').inputValue()).toBe('nosfer')
  })

  it('shows a requested title as its own as soon as it has arrived', async ({ house, visit }) => {
    const page = await visit({ as: 'olga@orvan.test' })
    // Asked with the page's cookies, so the answer holds this account's view of what is in the
    // library or already requested.
    const found = await page.context().request.get('api/v1/discover/find?kind=film&q=from')
    const { items } = await found.json()
    const { ref } = items.find((card: CatalogueTitle) => !card.in_library && !card.request)
    // Encoded so that any slash or colon within the reference stays inside one part of the path.
    await page.goto(`discover/title/${encodeURIComponent(ref)}`)
    await page.getByRole('button', { name: 'Request', exact: true }).click()
    await page.getByRole('status', { name: 'Request status' }).waitFor()
    await page.getByRole('button', { name: 'Request', exact: true }).waitFor({ state: 'detached' })

    // The title arrives while its page is open, and the Play link has to appear there by itself.
    house.control.arrive(ref)
    await page.getByRole('link', { name: 'Play', exact: true }).waitFor()
    await expect.poll(() => page.getByRole('status', { name: 'Request status' }).textContent()).toContain('Available')
  })

  it('tells how a requested album is doing, until it stands among the others', async ({ house, visit }) => {
    const page = await visit({ as: 'anna@orvan.test', device: 'phone' })
    await page.goto('library/music?filter=requested')
    await page.getByText('Filters · 1').waitFor()
    // A requested album is a button that opens a dialog; once it has arrived, it is reached
    // through a link.
    const tile = page.locator('button[data-testid=tile]')
    const [ref, name] = [await tile.getAttribute('data-ref'), await tile.locator('.name').textContent()]
    await tile.click()
    const status = page.getByRole('dialog', { name: name ?? '' }).getByRole('status', { name: 'Request status' })
    expect(await status.textContent()).toContain('Waiting for a release')

    house.control.arrive(ref ?? '')
    await expect.poll(() => status.textContent()).toContain('Available')
    await page.keyboard.press('Escape')
    await page.getByRole('link', { name: name ?? '' }).click()
    await page.getByRole('button', { name: 'Shuffle' }).waitFor()
  })
})

describe('with a remote', () => {
  it('a title is put on a list and recommended', async ({ visit }) => {
    const page = await visit({ as: 'anna@orvan.test', device: 'tv' })
    await page.goto('library/films')
    await focusIsOn(page.locator('[data-grid] a').first())

    await press(page, 'm')
    await walkDownTo(page.getByRole('button', { name: 'Add to list' }))
    await press(page, 'Enter')
    const list = page.getByRole('switch').first()
    await focusIsOn(list)
    // The switch may be on or off at the start, so the journey asks for a change and not for a
    // certain value.
    const before = await list.getAttribute('aria-checked')
    await press(page, 'Enter')
    await expect.poll(() => list.getAttribute('aria-checked')).not.toBe(before)
    await press(page, 'Escape')

    // Closing the menu has to give the focus back to the tile it was opened on, since the next
    // step moves right from there.
    await focusIsOn(page.locator('[data-grid] a').first())
    await press(page, 'ArrowRight', 'm')
    await walkDownTo(page.getByRole('button', { name: 'Recommend' }))
    await press(page, 'Enter')
    await focusIsOn(page.getByRole('button', { name: 'Daniel' }))
    await press(page, 'Enter')
    // The way leads through the note.
    await walkDownTo(page.getByRole('button', { name: 'Send', exact: true }))
    await press(page, 'Enter')
    await page.getByText('Sent to 1 person.').waitFor()
    await focusIsOn(page.getByRole('button', { name: 'Close' }))
  })

  it('a section that was left by the rail comes back with its row, and Right leads on from there', async ({
    visit,
  }) => {
    const page = await visit({ as: 'anna@orvan.test', device: 'tv' })
    await page.goto('library/films')
    await focusIsOn(page.locator('[data-grid] a').first())
    // Six rows down, far enough for the page to scroll, which is what the return is measured by.
    await press(page, ...Array<string>(6).fill('ArrowDown'))
    const place = () => page.evaluate(() => scrollY)
    const [id, before] = [await page.evaluate(() => document.activeElement?.getAttribute('data-id')), await place()]
    expect(before).toBeGreaterThan(0)

    await pressOn(page.getByRole('link', { name: 'Series', exact: true }))
    await page.locator('[data-route=librarySeries] [data-grid] a').first().waitFor()
    await page.goBack()
    await expect.poll(place).toBe(before)
    // The screen was left through this link in the rail, so the focus comes back to it and not to
    // the grid. The step to the right must then find the remembered tile, not the first one.
    await focusIsOn(page.getByRole('link', { name: 'Series', exact: true }))
    await press(page, 'ArrowRight')
    await focusIsOn(page.locator(`[data-grid] a[data-id="${id}"]`))
  })

  it('a row is walked card by card, and further cards follow on', async ({ visit }) => {
    const page = await visit({ as: 'anna@orvan.test', device: 'tv' })
    await page.goto('home')
    const recommended = page.getByRole('region', { name: 'Recommended to you' })
    await recommended.getByRole('link').first().focus()
    await press(page, 'ArrowRight')
    await focusIsOn(recommended.getByRole('link').nth(1))
    const count = await recommended.getByRole('link').count()
    // Down leads from the card to the control beneath it, and Enter there removes the
    // recommendation: of 5 links, 4 remain.
    await press(page, 'ArrowDown', 'Enter')
    await expect.poll(() => recommended.getByRole('link').count()).toBe(count - 1)

    const films = page.getByRole('region', { name: 'New in films' })
    await films.getByRole('button', { name: 'Show more' }).focus()
    await press(page, 'Enter')
    // Counted from 0, this is the first card after the original twelve. The focus moves there from
    // the button, so the walk can go on.
    await focusIsOn(films.getByRole('link').nth(12))
  })
})
