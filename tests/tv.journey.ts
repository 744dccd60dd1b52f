/*
 * Operates the interface with arrows, Enter and Escape and checks where the focus lands. `focused`
 * identifies a control by its name and `focusIsOn` by a locator; both wait, so they also tell that
 * the page is ready for the next key. Faults, held requests and a lost network create the moments
 * at which a focused control disappears or data comes late. The group about the trial starts it
 * through the session storage and follows the ways in which it ends or is kept.
 */
import type { Page } from 'playwright-core'
import { describe, expect } from 'vitest'
import { deferred } from '#core/testing/deferred.ts'
import { it } from './app.ts'
import { focusIsOn, press, pressOn } from './remote.ts'

/** Waits until the control of that name has the focus. */
const focused = (page: Page, name: string) =>
  page.waitForFunction((wanted) => {
    const element = document.activeElement
    // What is typed into an input is not its text content, so inputs go by their `name` attribute:
    // "email" means the field, "Home" the text of a link.
    const label = element instanceof HTMLInputElement ? element.name : element?.textContent
    return label?.trim() === wanted
  }, name)

it('a remote is enough to sign in and to look around', async ({ house, visit }) => {
  const olga = house.people.find((person) => person.email === 'olga@orvan.test')
  const page = await visit({ device: 'tv' })
  await page.goto('')
  await focused(page, 'Use e-mail and password')
  await press(page, 'Enter')
  await focused(page, 'email')
  // Puts the whole text into whatever has the focus, so a wrong focus shows up as a failed
  // sign-in.
  await page.keyboard.insertText(olga?.email ?? '')
  await press(page, 'ArrowDown')
  await focused(page, 'password')
  await page.keyboard.insertText(olga?.password ?? '')
  await press(page, 'Enter')

  await page.getByRole('navigation').waitFor()
  await focused(page, 'Home')
  await press(page, 'ArrowDown', 'ArrowDown', 'Enter')
  await page.waitForURL('**/library/films')
  await press(page, 'Escape')
  await page.waitForURL('**/home')
  await expect.poll(() => page.title()).toContain('Home')
})

it('a network that is back leaves the remote where somebody has taken it meanwhile', async ({ visit }) => {
  const page = await visit({ device: 'tv', as: 'daniel@orvan.test' })
  const card = page.getByRole('main').locator('[data-strip] a').first()
  const inside = (place: string) => page.waitForFunction((wanted) => document.activeElement?.closest(wanted), place)
  await page.goto('home')
  await page.evaluate(() => navigator.serviceWorker.ready)
  await card.waitFor()
  await focused(page, 'Home')
  await press(page, 'ArrowRight')
  await inside('main')
  await page.context().setOffline(true)
  await card.waitFor({ state: 'detached' })
  // The cards go away with the network, but the focus has to stay in the main area and not fall
  // back to the page.
  await inside('main')
  // This is the move made meanwhile: the returning cards must not pull the focus out of the
  // navigation.
  await press(page, 'ArrowLeft')
  await inside('nav')
  await page.context().setOffline(false)
  await card.waitFor()
  // Two frames give the page time to take the focus late; a check right after the card appears
  // could pass too early.
  await page.evaluate(() => new Promise((resolve) => requestAnimationFrame(() => requestAnimationFrame(resolve))))
  expect(await page.evaluate(() => document.activeElement?.closest('nav') !== null)).toBe(true)
})

it('the focus is never lost while signing in', async ({ visit }) => {
  const page = await visit({ device: 'tv' })
  await page.goto('signin')
  await focused(page, 'Use e-mail and password')
  await press(page, 'Enter')
  await focused(page, 'email')
  // Escape closes the form and gives the focus back to the button that opened it.
  await press(page, 'Escape')
  await focused(page, 'Use e-mail and password')
  await press(page, 'Enter')
  await focused(page, 'email')
  await page.keyboard.insertText('tom@orvan.test')
  await press(page, 'ArrowDown')
  await page.keyboard.insertText('wrong')
  await press(page, 'ArrowDown')
  await focused(page, 'Forgot your password?')
  // Down leads from the password over the link for a forgotten one to Sign in, which is why two
  // presses of Up return to the password below.
  await press(page, 'ArrowDown', 'Enter')
  await page.getByText("E-mail or password didn't match").waitFor()
  await focused(page, 'Sign in')
  await press(page, 'ArrowUp', 'ArrowUp')
  await focused(page, 'password')
  // Nothing in the test clears the refused password. The new text has to replace it, or the
  // sign-in would not get as far as the code.
  await page.keyboard.insertText('slow train')
  await press(page, 'ArrowDown', 'ArrowDown', 'Enter')
  await focused(page, 'code')
  expect(await page.getByRole('heading', { name: 'Enter the code' }).count()).toBe(1)
})

it('the card of a start that failed is pressed with the remote', async ({ house, visit }) => {
  const page = await visit({ as: 'olga@orvan.test', device: 'tv' })
  // The fault strikes once, so the start fails and the attempt made by Try again succeeds.
  house.control.addFault({ path: '/api/v1/me', status: 501, times: 1 })
  await page.goto('home')
  await focused(page, 'Try again')
  // The language and the device have to be set on the root element even though the start failed.
  expect(await page.$eval('html', ({ lang, dataset }) => [lang, dataset.device])).toEqual(['en', 'tv'])
  // Down comes first on purpose: the Enter after it still has to get the application started.
  await press(page, 'ArrowDown', 'Enter')
  await focused(page, 'Home')
})

it('the choices of a filter take the remote, and Back closes them', async ({ visit }) => {
  const page = await visit({ as: 'olga@orvan.test', device: 'tv' })
  await page.goto('library/films')
  // Waits for the focus that the page sets on its own, so that it cannot take it from the sort
  // button afterwards.
  await focusIsOn(page.locator('[data-grid] [data-id]').first())
  const sort = page.getByRole('button', { name: /^Sort: Name/ })
  await pressOn(sort)
  const choices = page.getByRole('group', { name: 'Sort' })
  // The focus starts on the choice in force, the one that the label of the button names.
  await focusIsOn(choices.getByRole('button', { name: /^Name/ }))
  await press(page, 'Escape')
  await focusIsOn(sort)
  expect(await choices.count()).toBe(0)
})

// The first entry completes the title of the test; the second decides whether Back is pressed
// before the player has loaded.
it.for([
  ['', false],
  [', also before the player is there', true],
] as const)('Back from an episode leads to it in its season%s', async ([, hasty], { house, visit }) => {
  const page = await visit({ as: 'olga@orvan.test', device: 'tv' })
  // With this file hanging the player never appears, which is why the hasty run does not wait for
  // it below.
  if (hasty) house.control.addFault({ path: '/assets/Player*', act: 'hang' })
  await page.goto('series/atlas-of-the-deep')
  await pressOn(page.getByRole('button', { name: 'Season 2' }))
  const episode = page.getByRole('link', { name: 'Watch episode 3' })
  await pressOn(episode)
  await page.waitForURL('**/play/atlas-of-the-deep-s2e03')
  if (!hasty) await page.locator('.player').waitFor()
  await press(page, 'Escape')
  // The episode belongs to the season chosen above, so going back has to restore that choice
  // before the link can take the focus.
  await focusIsOn(episode)
  expect(await episode.getAttribute('href')).toContain('s2e03')
  house.control.clearFaults()
})

// Each row holds the word for the title, the page to start from, a piece of the address of the
// link to press, and the selector of the control in the header that has the focus in the end.
it.for([
  ['series', 'library/series', '/series/', 'a[href*="/play/"]'],
  ['person', 'film/a-cure-for-echoes', '/discover/person/', 'button'],
] as const)(
  'the page of a %s takes the remote back from whoever was too quick for it',
  async ([, from, path, start], { visit }) => {
    const page = await visit({ as: 'olga@orvan.test', device: 'tv' })
    await page.goto(from)
    const link = page.locator(`main a[href*="${path}"]`).first()
    await link.waitFor()
    // Two gates let the answers arrive in a chosen order: `seasons` holds the requests for
    // children, `answered` the other ones for items and discovery.
    const [answered, seasons] = [deferred(), deferred()]
    // The route is set only after the link is there, so the starting page loads unhindered.
    await page.route(/\/api\/v1\/(items|discover)\//, async (route) => {
      await (route.request().url().includes('/children') ? seasons : answered).promise
      await route.continue()
    })
    await pressOn(link)
    await page.waitForURL(`**${path}*`)
    // The body is the active element when nothing has the focus: the pressed link is gone and the
    // new page has nothing to offer yet.
    await page.waitForFunction(() => document.activeElement === document.body)
    // The press that is too quick: with the content still held back, it ends up on Search.
    await press(page, 'ArrowDown')
    await focused(page, 'Search')
    answered.resolve()
    await focusIsOn(page.locator('main header button:enabled').first())
    seasons.resolve()
    // For a series the focus moves on to the link that plays, once the children are known. For a
    // person this is the header button again, so the focus has to stay.
    await focusIsOn(page.locator(`main header ${start}`).first())
  },
)

it('deleting a profile leaves the remote among the others', async ({ visit }) => {
  const page = await visit({ as: 'anna@orvan.test', device: 'tv' })
  await page.goto('settings')
  const profiles = page.getByRole('region', { name: 'Profiles' }).getByRole('button', { name: /^Edit / })
  await pressOn(profiles.last())
  const editor = page.getByRole('dialog')
  await pressOn(editor.getByRole('button', { name: /^Delete/ }))
  // Deleting takes two presses: the first asks for a confirmation, whose button also begins with
  // "Delete".
  await pressOn(editor.getByRole('button', { name: /^Delete/ }))
  await editor.waitFor({ state: 'detached' })
  // The locator is resolved anew, so this is the first of the profiles that remain.
  await focusIsOn(profiles.first())
})

it('a TV asks before it leaves the layout that its remote needs', async ({ visit }) => {
  const page = await visit({ as: 'daniel@orvan.test' })
  // The script runs before the page's own on every navigation, so the settings opened later see
  // the same TV.
  await page.addInitScript(() =>
    Object.defineProperty(navigator, 'userAgent', { value: 'Mozilla/5.0 (Web0S; Linux/SmartTV) Chrome/120.0.0.0' }),
  )
  // A TV with few processors would get the other front end.
  await page.goto('home?lite=off')
  const layout = page.locator('html')
  await pressOn(page.getByRole('button', { name: 'Back to normal mode' }))
  await focused(page, 'Keep TV mode')
  await press(page, 'Enter')
  // Keeping the mode closes the question and returns the focus to the button that raised it.
  await focused(page, 'Back to normal mode')
  await page.goto('settings')
  await pressOn(page.getByRole('button', { name: 'Phone or computer Layout' }))
  await focused(page, 'Keep TV mode')
  // While the question is open nothing has changed yet; only the other answer, one step to the
  // right, switches the layout.
  expect(await layout.getAttribute('data-device')).toBe('tv')
  await press(page, 'ArrowRight', 'Enter')
  await expect.poll(() => layout.getAttribute('data-device')).toBe('desktop')
})

describe('the TV layout on trial', () => {
  /** Longer than a test may take: only the test's own clock ends it. */
  const TRIAL_MS = 600_000
  const tryTv = async (page: Page) => {
    await page.goto('home')
    // The entry holds the moment at which the trial ends, in milliseconds: now plus 600,000 is ten
    // minutes ahead. Storage belongs to an origin, so the page is opened first and reloaded to
    // start with the entry in place.
    await page.evaluate((ms) => sessionStorage.setItem('orvan.device.trial', String(Date.now() + ms)), TRIAL_MS)
    await page.reload()
    await focused(page, 'Back to normal mode')
  }
  const kind = (page: Page, wanted: string) =>
    page.waitForFunction((value) => document.documentElement.dataset.device === value, wanted)

  it('ends with Back', async ({ visit }) => {
    const page = await visit({ as: 'olga@orvan.test' })
    await tryTv(page)
    await press(page, 'Escape')
    await kind(page, 'desktop')
    // With the entry gone, a later reload does not take the trial up again.
    expect(await page.evaluate(() => sessionStorage.getItem('orvan.device.trial'))).toBeNull()
  })

  it('asks within the screen of a phone, whatever of the page does not fit', async ({ visit }) => {
    const page = await visit({ device: 'phone', as: 'daniel@orvan.test' })
    await tryTv(page)
    await page.locator('main [data-strip] a').first().waitFor()
    // On a phone wide content can enlarge the window's own width too, so both numbers are held
    // against 360 and not just against each other.
    expect(await page.evaluate(() => [document.documentElement.scrollWidth, innerWidth])).toEqual([360, 360])
  })

  it('ends by itself', async ({ visit }) => {
    const page = await visit({ as: 'olga@orvan.test' })
    // Installed before the trial starts, so its end is computed from the same clock that is moved
    // forward below.
    await page.clock.install()
    await tryTv(page)
    await page.clock.fastForward(TRIAL_MS)
    await kind(page, 'desktop')
    // A trial that runs out must not leave a lasting choice of device behind.
    expect(await page.evaluate(() => localStorage.getItem('orvan.device'))).toBeNull()
  })

  it('stays when it is kept, and the server knows', async ({ visit }) => {
    const page = await visit({ as: 'olga@orvan.test' })
    await tryTv(page)
    // The focus begins on the way back to normal mode, and the answer that keeps the layout is to
    // its right.
    await press(page, 'ArrowRight', 'Enter')
    await page.getByRole('dialog').waitFor({ state: 'detached' })
    // A reload would cut off the page's word to the server.
    await expect
      .poll(async () => {
        const { items } = await (await page.request.get('api/v1/devices')).json()
        return items.find((device: { current: boolean }) => device.current).kind
      })
      .toBe('tv')
    await page.reload()
    await kind(page, 'tv')
  })
})

it('a lost network leaves the remote in what stands in for the screen', async ({ visit }) => {
  const page = await visit({ device: 'tv', as: 'anna@orvan.test' })
  await page.goto('album/slot-machines')
  await page.evaluate(() => navigator.serviceWorker.ready)
  await focused(page, 'Play')
  await page.context().setOffline(true)
  // The focused Play button does not outlast the network, so the link in the replacement has to
  // receive the focus.
  await focusIsOn(page.getByRole('link', { name: 'Back to music' }))
})
