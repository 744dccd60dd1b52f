/*
 * Checks what surrounds the screens: signing in and out, the sidebar, menus and dialogs, the
 * scroll position, and how the page behaves while the server or the network fails. Faults are
 * switched on through the server's control handle or the browser context, usually after the page
 * has settled, and are then lifted to see whether the page recovers without help. Several checks
 * read a value once and do not poll, because the value has to be right at that very moment.
 */
import type { Page } from 'playwright-core'
import { describe, expect } from 'vitest'
import { RESTARTING } from '../local-server/faults.ts'
import { it } from './app.ts'
import { signIn } from './sign-in.ts'

/**
 * Cuts the server's address off, leaving a path with a single leading slash. The base has to end
 * in a slash for this: "/media/" before "friends" becomes "/friends".
 */
const path = (page: Page, base: string) => page.url().replace(base, '/')

describe('signing in and out', () => {
  it('leads through the picker to where the user wanted to go, and back to the sign-in page', async ({
    house,
    visit,
  }) => {
    const page = await visit()
    // The visit has no account, so this address leads to the sign-in form, and the wanted page has
    // to survive a failed attempt, a good one and the choice of a profile.
    await page.goto('friends')
    await signIn(page, 'anna@orvan.test', 'wrong')
    await page.getByText("E-mail or password didn't match").waitFor()
    expect(await page.getByLabel('E-mail').inputValue()).toBe('anna@orvan.test')

    await signIn(page, 'anna@orvan.test', 'harbour lights')
    await page.getByRole('button', { name: 'Anna' }).click()
    await page.getByRole('navigation', { name: 'Main navigation' }).waitFor()
    expect(path(page, house.url)).toBe('/friends')
    await page.waitForFunction(() => document.title === 'Friends — Orvan')

    await page.getByRole('button', { name: 'Profile menu: Anna' }).click()
    await page.getByRole('button', { name: 'Sign out' }).click()
    await page.getByRole('heading', { name: 'Welcome' }).waitFor()
    // After a sign-out by choice the address carries no page to return to, unlike after a session
    // that was ended elsewhere.
    expect(path(page, house.url)).toBe('/signin')
  })

  it('a session that ended elsewhere asks to sign in again', async ({ house, visit }) => {
    const page = await visit({ as: 'olga@orvan.test' })
    await page.goto('friends')
    await page.getByRole('navigation', { name: 'Main navigation' }).waitFor()
    // Ends the session on the server while the page is open; the reload then makes the page find
    // out.
    house.control.endSessions('olga@orvan.test')
    await page.reload()
    await page.getByRole('heading', { name: 'Welcome' }).waitFor()
    // The wanted page travels along in encoded form: %2F stands for the slash of "/friends".
    expect(path(page, house.url)).toBe('/signin?next=%2Ffriends')
  })
})

describe('the frame', () => {
  it('remembers the collapsed rail and leaves typing alone', async ({ visit }) => {
    const page = await visit({ as: 'olga@orvan.test' })
    await page.goto('friends')
    const rail = page.getByRole('button', { name: 'Collapse sidebar' })
    await rail.waitFor()
    // The shortcut is pressed only once the button is there, as a key pressed earlier could come
    // before the page listens for it.
    await page.keyboard.press('Alt+Shift+KeyS')
    await page.getByRole('button', { name: 'Expand sidebar' }).waitFor()
    await page.reload()
    await page.getByRole('button', { name: 'Expand sidebar' }).click()
    await rail.waitFor()
    // The choice is read from local storage too, since that is what outlives a reload.
    expect(await page.evaluate(() => localStorage.getItem('orvan.sidebar'))).toBe('expanded')
  })

  it('does not show the next address to the screen that is left', async ({ visit }) => {
    const page = await visit({ as: 'daniel@orvan.test' })
    await page.goto('settings/sessions')
    await page
      .getByRole('button', { name: /^Rename/ })
      .first()
      .waitFor()
    // Recording starts after the settings screen has loaded, so its own rightful requests are not
    // counted, and what is recorded belongs to leaving it.
    const asked: string[] = []
    page.on('request', (request) => asked.push(request.url()))
    await page.getByRole('link', { name: 'Home' }).click()
    await page.getByRole('button', { name: 'Customize' }).waitFor()
    expect(asked.filter((address) => /\/me\/(email|passkeys|identities)/.test(address))).toEqual([])
  })

  it('closes the menu of a title with its screen', async ({ visit }) => {
    const page = await visit({ as: 'daniel@orvan.test' })
    await page.goto('home')
    await page.getByRole('link', { name: 'Films', exact: true }).click()
    await page.getByRole('link', { name: 'A Cure for Echoes' }).hover()
    await page.getByRole('button', { name: 'Actions for A Cure for Echoes' }).click()
    await page.getByRole('dialog').waitFor()
    await page.goBack()
    await page.getByRole('button', { name: 'Customize' }).waitFor({ state: 'attached' })
    // Read once, without polling: by the time the home screen is back, the dialog must already be
    // gone.
    expect(await page.getByRole('dialog').count()).toBe(0)
  })

  it('closes what lies over a screen when that is left', async ({ visit }) => {
    const page = await visit({ as: 'daniel@orvan.test' })
    await page.goto('home')
    await page.locator('html[data-hub="open"]').waitFor({ state: 'attached' })
    // Both passes start on the home screen, the first from the navigation above and the second
    // from the step back that ends the first. The dialog opens over Friends, so going back leaves
    // the screen beneath it.
    for (const name of [/^Profile menu/, 'Watch on another device']) {
      await page.getByRole('link', { name: 'Friends', exact: true }).click()
      await page.getByRole('button', { name }).click()
      await page.getByRole('dialog').waitFor()
      await page.goBack()
      await expect.poll(() => page.getByRole('dialog').count()).toBe(0)
    }
  })
})

it('the bottom bar keeps no place for the requests of a member who has none', async ({ house, visit }) => {
  const { share } = house.household.accountByEmail('olga@orvan.test') ?? {}
  // Takes the right to request away before the page is opened, so the bar is drawn without that
  // entry from the start.
  for (const kind of ['films', 'series', 'music'] as const) if (share) share.requests[kind].allowed = false
  const page = await visit({ as: 'olga@orvan.test', device: 'phone' })
  await page.goto('home')
  const last = page.getByRole('navigation', { name: 'Main navigation' }).getByRole('link').last()
  // The right edge of the last link in pixels, or 0 while it has no box: a link at 300 that is 80
  // wide ends at 380. If room were kept for a missing entry, the last link would end further to
  // the left.
  const end = async () => (await last.boundingBox().then((box) => box && box.x + box.width)) ?? 0
  await expect.poll(end).toBeGreaterThan(350)
  await page.reload()
  await last.waitFor()
  // After the reload the edge is measured once, as soon as the link is visible, so a bar that
  // first leaves a gap and closes it later fails here.
  expect(await end()).toBeGreaterThan(350)
})

it('a network that is lost for a moment does not cost the place on a page', async ({ visit }) => {
  const page = await visit({ as: 'daniel@orvan.test' })
  // One screen stays behind what stands in for it, and the other is made anew.
  for (const path of ['home', 'discover', 'library/films']) {
    await page.goto(path)
    await page.waitForLoadState('networkidle')
    const place = () => page.evaluate(() => scrollY)
    // Scrolling is repeated inside the poll because the browser stops at the end of the page:
    // while the content is still short, 1200 cannot be reached.
    await expect.poll(() => page.evaluate(() => scrollTo(0, 1200)).then(place)).toBe(1200)
    await page.context().setOffline(true)
    // What is shown without a network must first move the page away from 1200; otherwise the check
    // after the return would prove nothing.
    await expect.poll(place).toBeLessThan(1200)
    await page.context().setOffline(false)
    await expect.poll(place).toBe(1200)
  }
})

it('without a network a link opens its screen anew, and the history leads back to where a page was left', async ({
  visit,
}) => {
  const page = await visit({ as: 'daniel@orvan.test' })
  const place = () => page.evaluate(() => scrollY)
  const scroll = () => expect.poll(() => page.evaluate(() => scrollTo(0, 1200)).then(place)).toBe(1200)
  const follow = (name: string) => page.getByRole('link', { name, exact: true }).click()
  await page.goto('discover')
  await scroll()
  await follow('Home')
  await page.getByRole('button', { name: 'Customize' }).waitFor()
  await scroll()
  await page.evaluate(() => navigator.serviceWorker.ready)
  await page.context().setOffline(true)
  // Home was left at 1200 and now shows its offline state, which sits higher up. The step back at
  // the end must still find 1200.
  await expect.poll(place).toBeLessThan(1200)
  await follow('Discover')
  await page.getByText('On this device').waitFor()
  await page.context().setOffline(false)
  // Waits until the page is tall enough to be scrolled to 1200. On a shorter page a position of 0
  // would come about by itself.
  await page.waitForFunction(() => document.documentElement.scrollHeight >= 1200 + innerHeight)
  // Two animation frames give a late scroll the chance to happen before the position is read.
  // Discover had also been scrolled to 1200 earlier, but a link opens it anew, at the top.
  await page.evaluate(() => new Promise((resolve) => requestAnimationFrame(() => requestAnimationFrame(resolve))))
  expect(await place()).toBe(0)
  await page.goBack()
  await expect.poll(place).toBe(1200)
})

describe('when the server', () => {
  it('is starting, the page waits and then goes on', async ({ house, visit }) => {
    const page = await visit({ as: 'olga@orvan.test' })
    // The first answers fail on purpose, twice for one address and once for the other, so the page
    // gets to its screen only by asking again.
    house.control.addFault({ path: '/api/v1/me', status: 503, times: 2 })
    house.control.addFault({ path: '/api/v1/profiles', status: 503, times: 1 })
    await page.goto('friends')
    // Something must follow the colon, so a menu button drawn before the profile's name is known
    // does not count.
    await page.getByRole('button', { name: /^Profile menu: \S/ }).waitFor()
    expect(path(page, house.url)).toBe('/friends')
  })

  it('goes away before a screen has loaded, the page says so and shows the screen afterwards', async ({
    house,
    visit,
  }) => {
    const page = await visit({ as: 'olga@orvan.test' })
    await page.goto('friends')
    const series = page.getByRole('link', { name: 'Series', exact: true })
    await series.waitFor()
    // The fault begins only once the frame stands, so that what fails is the screen behind the
    // link and not the page as a whole.
    house.control.addFault(RESTARTING)
    await series.click()
    await page.getByText('Lost connection to the server. Reload the page.').waitFor()
    house.control.clearFaults()
    await page.getByPlaceholder('Search series').waitFor()
    // The message about the connection must not leave the general error behind it once the screen
    // has loaded.
    expect(await page.getByText('Something went wrong').count()).toBe(0)
  })

  it('is replaced by a login portal, the page says so and recovers by itself', async ({ house, visit }) => {
    const page = await visit({ as: 'olga@orvan.test' })
    await page.goto('friends')
    await page.getByRole('button', { name: /Profile menu/ }).click()
    // Requests still get an answer, but it is a web page and not data, as with a network that asks
    // for its own login first. The sign-out has to count as failed then.
    house.control.addFault({ path: '/api/*', act: 'html' })
    await page.getByRole('button', { name: 'Sign out' }).click()
    await page.getByText('Could not sign out. Try again.').waitFor()
    await page.getByText('Lost connection to the server. Reload the page.').waitFor()
    house.control.clearFaults()
    // Nobody reloads or clicks here, so the message has to go away through the page's own
    // attempts, for which it gets up to 20 seconds.
    await page
      .getByText('Lost connection to the server. Reload the page.')
      .waitFor({ state: 'detached', timeout: 20_000 })
    // The menu has stayed open through the outage, which is why the button can be pressed again
    // directly.
    await page.getByRole('button', { name: 'Sign out' }).click()
    await page.getByRole('heading', { name: 'Welcome' }).waitFor()
    expect(path(page, house.url)).toBe('/signin')
  })
})
