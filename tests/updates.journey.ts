/*
 * Checks how the application behaves when its server fails, gets a new build or refuses a page as
 * outdated. `setBuild` switches the server between the two builds provided to the tests as `dist`
 * and `nextDist`, and `addFault` makes chosen addresses fail. `openSettled` first undoes both, so
 * a test that starts with it does not depend on what ran before. After that `offer` shows whether
 * a reload is proposed and `build` which build the page runs.
 */
import type { Page } from 'playwright-core'
import { describe, expect, inject } from 'vitest'
import type { House, Visitor } from '../scripts/visit.ts'
import { it } from './app.ts'
import { focusIsOn, press } from './remote.ts'

const offer = (page: Page) => page.locator('[data-kind="ready"]')
/**
 * Takes what follows the plus sign in the attribute: a value that ends in "+next" gives "next".
 */
const build = (page: Page) =>
  page.$eval('script[data-client]', (script) => script.getAttribute('data-client')?.split('+')[1])

/** A page of a healthy server whose background worker keeps the application. */
async function openSettled(house: House, visit: (visitor: Visitor) => Promise<Page>): Promise<Page> {
  house.control.clearFaults()
  await house.control.setBuild(inject('dist'))
  const page = await visit({ as: 'anna@orvan.test' })
  await page.goto('settings')
  // An active worker need not control this page yet. Only with a controller do the page's requests
  // pass through it.
  await page.waitForFunction(() => navigator.serviceWorker.controller?.state === 'activated')
  return page
}

/** Looking at a page again makes it ask for a new worker. */
const lookAgain = (page: Page) => page.evaluate(() => document.dispatchEvent(new Event('visibilitychange')))

it('starts the application while its server fails or is slow', async ({ house, visit }) => {
  const page = await openSettled(house, visit)
  // An error, a cut connection and a long delay: in each case the navigation has to appear without
  // the server's page.
  for (const fault of [{ status: 503 }, { act: 'drop' }, { delay_ms: 20_000 }] as const) {
    house.control.addFault({ path: '/settings/*', ...fault })
    await page.goto('settings/account')
    await page.getByRole('navigation').first().waitFor()
    // The address has to stay, so a fallback that leads to another page does not pass.
    expect(page.url()).toBe(`${house.url}settings/account`)
    house.control.clearFaults()
  }

  // What the server answers itself is none of the worker's business.
  house.control.addFault({ path: '/*', status: 503 })
  // Here the server's own 503 has to come through; the application in its place would hide the
  // failure.
  for (const path of ['m/mail', 'api/v1/meta', 'p/link']) {
    expect((await page.goto(path))?.status()).toBe(503)
  }
})

describe('a new build', () => {
  it('is offered and takes over in every tab when the user agrees', async ({ house, visit }) => {
    const page = await openSettled(house, visit)
    // A second page of the same context shares the worker and the storage, as two tabs of one
    // browser do.
    const other = await page.context().newPage()
    await other.goto('settings')
    await other.getByRole('navigation').first().waitFor()

    await house.control.setBuild(inject('nextDist'))
    await lookAgain(page)
    await offer(page).getByText('A new version is ready.').waitFor()
    await offer(other).getByRole('button', { name: 'Later' }).click()
    // Putting it off holds for this tab only; the offer in the first one stays and is accepted
    // below.
    expect(await offer(other).count()).toBe(0)

    // The wait for the load starts together with the click, so a quick reload is not missed.
    await Promise.all([page.waitForEvent('load'), offer(page).getByRole('button', { name: 'Reload' }).click()])
    expect(await build(page)).toBe('next')
    // The worker has changed beneath the other tab, so it gets the offer again although it was put
    // off there.
    await offer(other).waitFor()
    // A single cache means that the files of the replaced build were removed.
    expect(await page.evaluate(() => caches.keys())).toHaveLength(1)
  })

  it('is put off with the remote, which then goes on where it was', async ({ house, visit }) => {
    // `openSettled` names only the person, so the device is added on the way to `visit`.
    const page = await openSettled(house, (visitor) => visit({ ...visitor, device: 'tv' }))
    const films = page.getByRole('link', { name: 'Films', exact: true })
    await films.focus()
    await house.control.setBuild(inject('nextDist'))
    await lookAgain(page)
    // The offer takes the focus on the choice that changes nothing, so an Enter meant for the page
    // does not reload it.
    await focusIsOn(offer(page).getByRole('button', { name: 'Later' }))
    await press(page, 'ArrowRight')
    await focusIsOn(offer(page).getByRole('button', { name: 'Reload' }))
    await press(page, 'Escape')
    // Escape counts as Later and returns the focus to the link that had it before the offer came.
    await focusIsOn(films)
    expect(await offer(page).count()).toBe(0)
  })

  it('is offered without a background worker as soon as a press needs a file that it replaced', async ({
    house,
    visit,
  }) => {
    house.control.clearFaults()
    await house.control.setBuild(inject('dist'))
    const page = await visit({ as: 'anna@orvan.test' })
    // As on a plain http address.
    await page.addInitScript(() => Reflect.deleteProperty(Navigator.prototype, 'serviceWorker'))
    await page.goto('home')
    // What reads the build each minute has done so, and what offers it is here.
    for (const file of ['server-watch', 'prompt']) {
      // The browser's list of loaded resources tells whether a file has arrived. The dash after
      // the name leaves the rest of the file name open.
      await page.waitForFunction(
        (name) => performance.getEntriesByType('resource').some((each) => each.name.includes(`/${name}-`)),
        file,
      )
    }
    await page.waitForLoadState('networkidle')

    await house.control.setBuild(inject('nextDist'))
    const menu = page.getByRole('button', { name: /^Profile menu/ })
    // The menu needs a file that was not loaded before the switch, and the server now has only the
    // new build. The failed press is what brings the offer.
    await menu.click()
    await offer(page).getByRole('button', { name: 'Later' }).click({ timeout: 10_000 })
    // After Later, the next press that fails has to bring the offer back.
    await menu.click()
    await Promise.all([
      page.waitForEvent('load'),
      offer(page).getByRole('button', { name: 'Reload' }).click({ timeout: 10_000 }),
    ])
    // The press that failed twice now opens the menu, as the page and its files are of the same
    // build.
    await menu.click()
    await page.getByRole('dialog').waitFor()
    expect(await build(page)).toBe('next')
  })

  it('is not offered to a page that already runs it', async ({ house, visit }) => {
    const page = await openSettled(house, visit)
    await house.control.setBuild(inject('nextDist'))
    await page.reload()
    expect(await build(page)).toBe('next')
    // A waiting worker is normally the reason for an offer. This one belongs to the build that the
    // page already runs.
    const hasWaiting = () => page.evaluate(async () => !!(await navigator.serviceWorker.getRegistration())?.waiting)
    await expect.poll(hasWaiting, { timeout: 30_000 }).toBe(true)
    // That something does not appear cannot be awaited, so the page gets half a second in which a
    // wrong offer would show.
    await page.waitForTimeout(500)
    expect(await offer(page).count()).toBe(0)
  })
})

it('stops a page that the server refuses as outdated, and reloads it once', async ({ house, visit }) => {
  const page = await openSettled(house, visit)
  // Only addresses below the profiles are refused, so the page itself opens and the refusal comes
  // with the choice of a profile.
  house.control.addFault({ path: '/api/v1/profiles/*', act: 'outdated' })
  const guests = page.getByRole('button', { name: 'Гости' })
  await page.goto('who')
  // The first notice stands only until the reload, so the page itself keeps what it showed.
  await page.evaluate(() =>
    addEventListener('beforeunload', () => {
      // The session storage outlives the reload, so the text can be read from the page that
      // follows.
      sessionStorage.setItem('shown', document.querySelector('[data-kind="outdated"]')?.textContent ?? '')
    }),
  )
  await Promise.all([page.waitForEvent('load'), guests.click()])
  expect(await page.evaluate(() => sessionStorage.getItem('shown'))).toMatch(
    /^This version is out of date\. Reload to continue\.\s+Reload$/,
  )

  await guests.click()
  const notice = page.getByRole('alert').filter({ hasText: 'This version is out of date.' })
  await notice.waitFor()
  // The timeout is the wanted result: no load within four seconds means that a second refusal does
  // not reload again, which would otherwise go on without end.
  await expect(page.waitForEvent('load', { timeout: 4000 })).rejects.toThrow('Timeout')
  expect(await notice.getByRole('button').allInnerTexts()).toEqual(['Reload'])
})

it('tells a page that is refused from its first request that it is outdated', async ({ house, visit }) => {
  house.control.clearFaults()
  const page = await visit({ as: 'anna@orvan.test' })
  // Added after `visit`, so that the visitor is ready before the API starts to refuse.
  house.control.addFault({ path: '/api/v1/*', act: 'outdated' })
  await page.goto('home')
  // `goto` has already waited for the first load, so this one is the reload that the page makes by
  // itself.
  await page.waitForEvent('load')
  await page.getByText('This version is out of date.').waitFor()
  expect(await page.getByRole('button').allInnerTexts()).toEqual(['Reload'])
  // The server has to accept the page again before the button is pressed, or the reload would end
  // at the same notice.
  house.control.clearFaults()
  await page.getByRole('button', { name: 'Reload' }).click()
  await page.getByRole('navigation').first().waitFor()
})
