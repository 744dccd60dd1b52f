/*
 * Journeys through the app inside a pretended Android or macOS shell, against a sample server.
 * Each test opens a shell from `house`, hands it to `visit` for a page, and then works on both
 * sides: the page through its visible controls, the shell through its secrets, drives, network,
 * refusals and recorded calls. The server is steered by `house.control`, which moves its address,
 * drops connections or advances its clock. The shell has to exist before the page, and whatever a
 * test waits for is registered before the press that causes it.
 */
import type { Page } from 'playwright-core'
import { beforeEach, describe, expect } from 'vitest'
import { androidFolders } from '#core/platform/android/files.ts'
import type { PickedFolder } from '#core/platform/storage/contract.ts'
import { exportToFolder } from '#offline/export.ts'
import { downloadRecord } from '#offline/testing.ts'
import { createAndroid } from '../local-server/native/android.ts'
import type { Drive } from '../local-server/native/drive.ts'
import type { Shell } from '../local-server/native/index.ts'
import { picture, sound } from '../local-server/playback/clips.ts'
import { movie } from '../local-server/playback/mp4.ts'
import type { House } from '../scripts/visit.ts'
import { it } from './app.ts'
import { focusIsOn, press, pressOn } from './remote.ts'
import { signIn } from './sign-in.ts'

const ANNA = 'anna@orvan.test'
const FILM = 'a-cure-for-echoes'

/**
 * Without `exact`, a name matches any part of a label, so "Continue" would also find "Continue
 * with Lantern".
 */
const button = (page: Page, name: string) => page.getByRole('button', { name, exact: true })
/**
 * `act` has already begun when it is handed over, but the wait for the load is registered in the
 * same turn, before an event of the page can be handled. A press that does not reload the page
 * fails here by timeout.
 */
const restartBy = (page: Page, act: Promise<unknown>) => Promise.all([page.waitForEvent('load'), act])
const hostOf = (url: string) => new URL(url).host

/**
 * An image that failed or is still loading has a `naturalWidth` of 0, so one that is merely in the
 * document does not count.
 */
const showsPictures = (page: Page) =>
  page.waitForFunction(() => [...document.images].some(({ src, naturalWidth }) => src.includes('&g=') && naturalWidth))

/**
 * `paused` turns false as soon as playing is asked for, before a frame is there, so the clock has
 * to pass one second as well.
 */
const plays = (page: Page) =>
  page.waitForFunction(() => {
    const video = document.querySelector('video')
    return video && !video.paused && video.currentTime > 1
  })

/**
 * The same request has another name in each shell.
 */
const installs = (shell: Shell) => shell.callsOf(shell.kind === 'android' ? 'OrvanUpdate.install' : 'update_apply')

/** What another device has exported: one short film. */
async function stickWithFilm(): Promise<Drive> {
  // An Android of its own, apart from the shell under test. The app's export code writes to it, so
  // what a test imports later has the layout that an export really leaves.
  const { bridge, stick } = createAndroid()
  const files = (await androidFolders(bridge).pick('readwrite')) as PickedFolder
  const durationS = 60
  const film = movie([picture(480), sound(0)], durationS)
  // The movie is read piece by piece and joined, because the export takes a blob. The record below
  // gets its size from that blob, so that the two agree.
  const blob = new Blob([Buffer.concat([...film.read(0, film.size)])])
  const download = downloadRecord({ itemId: FILM, kind: 'film', title: 'Echoes', size: blob.size, durationS })
  await exportToFolder([{ download, blob: async () => blob }], { files, server: { id: 's', name: '' }, app: 'web/1' })
  return stick
}

// Takes back what an earlier test may have set, or its address, move or faults would reach into
// the next one. The slice cuts the final slash, so the server names the address at which it is
// opened and has no other to offer.
beforeEach<{ house: House }>(({ house }) => {
  house.control.set({ public_url: house.url.slice(0, -1) })
  house.control.moveTo()
  house.control.clearFaults()
})

// Both apps go through the same four journeys. `kind` decides only the names of the shell's calls
// and whether a version is shown; `as const` keeps it one of two literals rather than any string.
describe.each(['android', 'macos'] as const)('in the %s app', (kind) => {
  it('one connects, signs in and outlives the token', async ({ house, visit }) => {
    const { control, people, url, household } = house
    const shell = await house.openShell(kind)
    const page = await visit({ shell })
    // A page of the server before.
    await page.goto('film/gone')
    // The form stays open after an answer, so one address after another can be tried on the same
    // page.
    const check = async (address: string, text: string) => {
      await page.getByLabel('Server address').fill(address)
      await button(page, 'Continue').click()
      await page.getByText(text).waitFor()
    }
    // The fault is used up by the first request, so the same address fails once and is found the
    // second time. A failed answer must not be remembered for an address.
    control.addFault({ path: '/api/v1/meta', status: 503, times: 1 })
    await check(url, 'There is no Orvan at that address.')
    await check(url, `at ${hostOf(url)}.`)
    // Another address is another question.
    await check('http://localhost:1', 'could not be reached')
    await check(url, `at ${hostOf(url)}.`)
    await restartBy(page, button(page, `Connect to ${hostOf(url)}`).click())
    // The page was opened at `film/gone`, yet the way after the sign-in leads to home: a path of
    // the former server means nothing to the new one.
    await page.waitForURL(/next=%2Fhome$/)

    // Registered before the sign-in, since the socket may open as soon as that succeeds. An open
    // socket is not enough: the server has to have sent a frame over it.
    const greeted = page
      .waitForEvent('websocket', (socket) => socket.url().endsWith('/api/v1/ws'))
      .then((hub) => hub.waitForEvent('framereceived'))
    await signIn(page, ANNA, people.find(({ email }) => email === ANNA)?.password ?? '')
    await page.getByRole('button', { name: 'Anna' }).first().click()
    await showsPictures(page)
    await greeted
    // The app keeps its sign-in with the shell, so the browser must hold no cookie for the server.
    expect(await page.context().cookies(url)).toEqual([])

    // One second past its life the access token has expired, and the pages that follow must load
    // without asking for the password again.
    control.advance(household.settings.access_token_s + 1)
    await page.getByRole('link', { name: 'Films' }).first().click()
    await page
      .getByRole('link', { name: /A Cure for Echoes/ })
      .first()
      .click()
    await page
      .getByRole('link', { name: /^(Play|Continue)/ })
      .first()
      .click()
    await plays(page)

    // The hub refuses an old token as it refuses a sign-in that has ended.
    const greetedAgain = page.waitForEvent('websocket', (socket) =>
      socket.waitForEvent('framereceived').then(
        () => true,
        () => false,
      ),
    )
    // The clock moves before the hub is dropped, so the next socket starts out with an expired
    // token. One that closes without a frame makes the predicate above answer false and is passed
    // over, until a later one is greeted.
    control.advance(household.settings.access_token_s + 1)
    control.dropHub()
    await greetedAgain
    await plays(page)
  })

  it('one follows a move, updates and changes the server', async ({ house, visit }) => {
    const { control, url } = house
    const shell = await house.openShell(kind)
    const page = await visit({ shell, as: ANNA })
    // The old address redirects everything, preflights too.
    const moved = url.replace('localhost', '127.0.0.1').slice(0, -1)
    control.set({ public_url: moved })
    control.moveTo(moved)
    await page.goto('settings')
    await page.getByText(`This server now runs at ${hostOf(moved)}.`).waitFor()
    const saving = kind === 'android' ? 'OrvanSecrets.moveServer' : 'server_save'
    // With the saving refused, the switch has to say so and leave its button in place. The call
    // without a reason lifts the refusal, and the second press succeeds.
    shell.refuse(saving, 'locked')
    await button(page, 'Switch').click()
    await page.getByText("Couldn't switch to the new address.").waitFor()
    shell.refuse(saving)
    await restartBy(page, button(page, 'Switch').click())

    await page.getByText(`Server: ${hostOf(moved)}`).waitFor()
    await page.getByText('This is the newest version.').waitFor()
    // Of the two apps, only the macOS one shows its version here.
    expect(await page.getByText('Version 1.5.0').count()).toBe(kind === 'macos' ? 1 : 0)
    shell.offerUpdate('2.0.0')
    await button(page, 'Check for updates').click()
    await button(page, 'Later').click()
    // `Later` puts the update off without losing it, so it can still be installed from the
    // settings. The single call expected below also tells that `Later` did not install anything.
    await button(page, 'Install and restart').click()
    await expect.poll(() => installs(shell)).toHaveLength(1)

    await restartBy(page, button(page, 'Change server').click())
    await page.getByLabel('Server address').waitFor()
  })

  it('a film is downloaded, exported and played without a network', async ({ house, visit }) => {
    // Spares the test the time that the server would take to prepare the file.
    house.control.setOffline({ prepare_ms: 0 })
    const shell = await house.openShell(kind)
    const page = await visit({ shell, as: ANNA })
    await page.goto(`film/${FILM}`)
    await page.getByRole('button', { name: /^More/ }).first().click()
    await page.getByText('Download to Orvan').click()
    await page.getByTestId('download-start').click()
    await page.getByText('Downloaded').waitFor()
    await page.locator('nav a[href="/trip"]').click()
    // One download makes one file on the app's own drive, which is compared with the exported one
    // below.
    expect(shell.drive.paths).toHaveLength(1)
    await button(page, 'Export to folder').click()
    await page.getByText('1 item exported.').waitFor()
    const [exported = ''] = shell.stick.paths.filter((path) => path.endsWith('.mp4'))
    // Byte for byte, since a file of the right name could still be cut short.
    expect(shell.stick.read(exported)?.equals(shell.drive.read(shell.drive.paths[0] ?? '') as Buffer)).toBe(true)

    // Both sides are cut: the server drops every connection, and the shell reports that there is
    // no network. What plays afterwards has to come from the drive.
    house.control.addFault({ path: '*', act: 'drop' })
    shell.setNetwork('none')
    await page.goto('home')
    await page.getByTestId('offline-item').click()
    await plays(page)
  })

  it('without a server a film is imported and played', async ({ house, visit }) => {
    const shell = await house.openShell(kind)
    // Queues the folder that the picker will answer with when the import asks for one.
    shell.picks.push(await stickWithFilm())
    // Without `as` nobody is signed in, and the app starts with no server chosen.
    const page = await visit({ shell, device: 'phone' })
    await page.goto('')
    await restartBy(page, button(page, 'Use without a server').click())
    await page.getByText('Working without a server').waitFor()
    // A network that comes back changes nothing here.
    for (const type of ['none', 'wifi'] as const) shell.setNetwork(type)
    await page.locator('nav a[href="/trip"]').click()
    await button(page, 'Import from folder').click()
    await page.getByText('1 item imported.').waitFor()
    expect(shell.drive.paths).toHaveLength(1)
    // The administration needs a server; without one this address leads to the films on the
    // device.
    await page.goto('admin')
    await page.getByTestId('offline-item').waitFor()
    await page.getByRole('link', { name: 'Home' }).first().click()
    await page.getByTestId('offline-item').click()
    await plays(page)
  })
})

it('an unfinished download outlives the new address of its server that somebody types', async ({ house, visit }) => {
  const { control, people, url } = house
  const as = 'daniel@orvan.test'
  control.setOffline({ prepare_ms: 0 })
  // Holds the job in its first stage, so the download is still unfinished when the app changes its
  // server. The later call without a state lets it go on.
  control.holdJobs({ item_id: FILM, state: 'preparing' })
  const shell = await house.openShell('macos')
  const page = await visit({ shell, as })
  await page.goto(`film/${FILM}`)
  await page.getByRole('button', { name: /^More/ }).first().click()
  await page.getByText('Download to Orvan').click()
  await page.getByTestId('download-start').click()
  // The dialog closes once the download is asked for; leaving earlier could cut that off.
  await page.getByRole('dialog').waitFor({ state: 'detached' })

  // Same server, other address. The download is found again only if it is tied to the server
  // itself and not to the address it was started from.
  const address = url.replace('localhost', '127.0.0.1')
  await page.goto('settings')
  await restartBy(page, button(page, 'Change server').click())
  await page.getByLabel('Server address').fill(address)
  await button(page, 'Continue').click()
  await restartBy(page, button(page, `Connect to ${hostOf(address)}`).click())
  await signIn(page, as, people.find(({ email }) => email === as)?.password ?? '')
  await page.getByRole('button', { name: 'Daniel' }).first().click()
  control.holdJobs({ item_id: FILM })
  await page.locator('nav a[href="/trip"]').click()
  // The rest of the preparation and the whole transfer happen in this time, hence the long limit.
  // Exactly one item, so the download was not started a second time beside the old one.
  await expect.poll(() => page.locator('li[data-state=ready]').count(), { timeout: 30_000 }).toBe(1)
})

it('the way from the sign-in page leads to an app without a server, which can be connected to one later', async ({
  house,
  visit,
}) => {
  const shell = await house.openShell('macos')
  const page = await visit({ shell, as: ANNA, device: 'phone' })
  // Takes away the sign-in but not the server's address, which is kept elsewhere. The film's page
  // therefore leads to the sign-in, not to the question for a server.
  shell.secrets.clear()
  await page.goto('film/nosferatu')
  await page.getByLabel('E-mail').waitFor()
  await restartBy(page, button(page, 'Change server').click())
  await restartBy(page, button(page, 'Use without a server').click())
  await page.getByText('Working without a server').waitFor()
  // Back may lead there.
  await page.goto('signin')
  // With no server there is nothing to sign in to, so the app shows its own start instead of an
  // empty form.
  await page.getByText('Working without a server').waitFor()
  await page.getByRole('button', { name: /profile/i }).click()
  await page.getByRole('dialog').getByText('Settings').click()
  await restartBy(page, button(page, 'Connect to a server').click())
  await expect.poll(() => page.getByLabel('Server address').isVisible()).toBe(true)
})

it('an app finds its server before it opens a public link, for whoever has not signed in too', async ({
  house,
  visit,
}) => {
  const shell = await house.openShell('macos')
  const page = await visit({ shell, as: 'marta@orvan.test' })
  await page.goto('p/sample-film')
  const isOffered = () => button(page, 'Watch').isVisible()
  await expect.poll(isOffered).toBe(true)
  // The second round has the server's address but no sign-in, and the link must open all the same.
  shell.secrets.clear()
  await page.reload()
  await expect.poll(isOffered).toBe(true)
})

it('a locked key store asks for the sign-in, and has lost nothing once it opens', async ({ house, visit }) => {
  const shell = await house.openShell('macos')
  const page = await visit({ shell, as: ANNA })
  // Reading the secrets fails while they are still stored, which must look different from having
  // none: the app may ask for a sign-in but may not delete anything.
  shell.refuse('secret_', 'locked')
  await page.goto('')
  await page.getByLabel('E-mail').waitFor()
  // The start must run to its end despite the refusal, with each of these calls made once and in
  // this order.
  expect(shell.calls.map(({ name }) => name).filter((name) => /app_info|started/.test(name))).toEqual([
    'app_info',
    'started',
  ])
  shell.refuse('secret_')
  // A reload is enough to be signed in again, with no password typed.
  await page.reload()
  await showsPictures(page)
})

it('the macOS app signs in through the system browser', async ({ house, visit }) => {
  const shell = await house.openShell('macos')
  const page = await visit({ shell, as: ANNA })
  shell.secrets.clear()
  await page.goto('')
  await page.getByText('Continue with Lantern').click()
  await expect.poll(() => shell.callsOf('open_url')).toHaveLength(1)
  // The shell only records the address it should open, so the test plays the browser and follows
  // the redirects by hand. `fetch` could not follow the last one, which leads to the app's own
  // scheme; there the loop ends. An answer without `Location` gives `none:` and ends it too.
  let address = String(shell.callsOf('open_url')[0]?.url)
  while (address.startsWith('http')) {
    address = new URL((await fetch(address, { redirect: 'manual' })).headers.get('Location') ?? 'none:', address).href
  }
  // The app gets the query without its question mark: `?a=1` arrives as `a=1`.
  shell.emit('auth://return', new URL(address).search.slice(1))
  // The secret is filed under the server's own id, not under its address.
  await expect.poll(() => [...shell.secrets.keys()]).toContain(`refresh:${house.household.settings.instance_id}`)
  await page.getByLabel('E-mail').waitFor({ state: 'detached' })
})

/**
 * When a focused element is removed, the focus falls back to the body, and a keyboard or remote
 * has lost its place. The app moves it on after the banner has gone, so this is polled.
 */
async function bannerIsPutOff(page: Page) {
  await page.getByText('This server now runs at').waitFor({ state: 'detached' })
  await expect.poll(() => page.evaluate(() => document.activeElement?.tagName)).not.toBe('BODY')
}

it('a page that the server names does not take the place of the macOS app', async ({ house, visit }) => {
  const [app] = house.household.settings.native_apps
  if (!app) throw new Error('the sample server offers apps')
  const url = `${house.url}signin`
  // The rest of the entry stays as it was; only its link now leads to a page of the server itself,
  // which the app's window could open in its own place.
  house.control.set({ native_apps: [{ ...app, url }] })
  const shell = await house.openShell('macos')
  const page = await visit({ shell, as: 'olga@orvan.test' })
  await page.goto('apps')
  await page.getByRole('link', { name: /^Download for/ }).click()
  // The link goes to the system browser exactly once, and the window stays where it was.
  await expect.poll(() => shell.callsOf('open_url')).toEqual([{ url }])
  expect(new URL(page.url()).pathname).toBe('/apps')
})

it('the banner is put off with the keyboard, and the focus stays in the page', async ({ house, visit }) => {
  // The server names another address than the one in use, which brings up the banner.
  house.control.set({ public_url: house.url.replace('localhost', '127.0.0.1') })
  const page = await visit({ shell: await house.openShell('macos'), as: ANNA })
  await page.goto('settings')
  // The settings have to be drawn first, or the focus would have nowhere in the page to go.
  await button(page, 'Change server').waitFor()
  await pressOn(page.locator('[data-kind=address]').getByRole('button', { name: 'Not now' }))
  await bannerIsPutOff(page)
})

it('a TV app is connected with the remote, and its banner takes the focus and answers to Back', async ({
  house,
  visit,
}) => {
  house.control.set({ public_url: house.url.replace('localhost', '127.0.0.1') })
  const page = await visit({ shell: await house.openShell('android'), device: 'tv' })
  await page.goto('')
  // A remote has no pointer, so the field must have the focus from the start, and each step below
  // has to be reachable by keys alone.
  await focusIsOn(page.getByLabel('Server address'))
  await page.keyboard.type(house.url)
  await press(page, 'ArrowDown')
  await focusIsOn(button(page, 'Continue'))
  await press(page, 'Enter')
  await focusIsOn(button(page, `Connect to ${hostOf(house.url)}`))
  await restartBy(page, press(page, 'Enter'))

  await page.getByText('Sign in').first().waitFor()
  await focusIsOn(button(page, 'Switch'))
  await press(page, 'ArrowLeft', 'Enter')
  await bannerIsPutOff(page)

  // `Not now` holds until the page is loaded again, so a reload brings the banner back for the
  // second way of putting it off.
  await page.reload()
  await page.getByText('Sign in').first().waitFor()
  await focusIsOn(button(page, 'Switch'))
  // Escape stands in for the remote's Back key.
  await press(page, 'Escape')
  await bannerIsPutOff(page)
})
