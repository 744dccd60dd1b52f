/*
 * Drives the lite front end inside an Android shell, pressing remote keys on a page and reading
 * what it says. The tests steer three sides: the house's control changes how the server answers,
 * the shell refuses or offers what the device provides, and the page shows the result. Downloads
 * are asked for by a second visit of the same user, once the page has told the server what its
 * device can do. Waits for answers, sockets and page loads are set up before the step that causes
 * them, since an event that has already passed is not seen.
 */
import type { Page } from 'playwright-core'
import { beforeEach, describe, expect, onTestFinished, vi } from 'vitest'
import type { Device } from '#accounts/records.ts'
import { Drive } from '../local-server/native/drive.ts'
import { openHttpsDoor } from '../local-server/native/https-door.ts'
import type { House } from '../scripts/visit.ts'
import { it } from './app.ts'
import { press, pressOn } from './remote.ts'

const tv = { device: 'tv', lite: true } as const
const as = 'anna@orvan.test'
const FILM = { id: 'a-cure-for-echoes', name: 'A Cure for Echoes' }

const focusIsOn = (page: Page, text: string) => page.locator(':focus', { hasText: text }).waitFor()
const says = (page: Page, text: string) => page.getByText(text).waitFor()
/**
 * The wait for the load event comes first in the array, so it is listening before the first key
 * goes out.
 */
const restartBy = (page: Page, ...keys: string[]) => Promise.all([page.waitForEvent('load'), press(page, ...keys)])

const showsPosters = (page: Page) =>
  page.waitForResponse((answer) => answer.url().includes('/api/v1/img/') && answer.ok())

/** As a phone does: the lite front end itself starts no download. */
async function askForFilm(phone: Page): Promise<void> {
  const { items } = await (await phone.request.get('api/v1/devices')).json()
  // Picks the devices that can hold downloads, leaving out the phone that asks. A device counts
  // here once its capabilities have reached the server, so callers first wait for that answer. If
  // none qualifies, nothing is posted and no error is raised; the test then fails later, at the
  // text it waits for.
  for (const { id } of items.filter((device: Device) => device.capabilities?.offline_target && !device.current)) {
    await phone.request.post('api/v1/offline/downloads', {
      data: { item_id: FILM.id, preset: 'phone', target_device_id: id },
    })
  }
}

// Gives each test the same start: no faults, no held jobs, no copy of the film and no preparing
// time. The public address is set again too, because the first test moves it; the slice cuts the
// closing slash off the house's url.
beforeEach<{ house: House }>(({ house: { control, url } }) => {
  control.set({ public_url: url.slice(0, -1) })
  control.clearFaults()
  control.holdJobs({})
  control.removeDownload(FILM.id)
  control.setOffline({ prepare_ms: 0 })
})

describe('the lite front end in the Android app', () => {
  it('connects, signs in by code, follows a move, updates and changes the server', async ({ house, visit }) => {
    const door = await openHttpsDoor(house.url)
    onTestFinished(door.close)
    const shell = await house.openShell('android')
    const page = await visit({ ...tv, shell })
    await page.goto('')
    await page.locator('[type=url]:focus').waitFor()
    await page.keyboard.type(house.url)
    await press(page, 'Enter')
    await says(page, 'Orvan needs an https:// address')
    // Typed without its scheme and with a closing slash, so the page has to complete the address
    // itself.
    await page.getByLabel('Server address').fill(`${door.root.replace('https://', '')}/`)
    // Spent after one answer: the first try meets a web page instead of the server's data, and the
    // second Enter gets through with the same address.
    house.control.addFault({ path: '/api/v1/meta', act: 'html', times: 1 })
    await press(page, 'ArrowDown', 'Enter')
    await says(page, 'No Orvan server answers at this address.')
    await press(page, 'Enter')

    await page.getByRole('img', { name: /QR code/ }).waitFor()
    const phone = await visit({ as })
    const { items } = await (await phone.request.get('api/v1/profiles')).json()
    const code = await page.getByRole('heading').innerText()
    // A function and not a promise, because it is awaited twice: each call begins a new wait,
    // where a settled promise would pass at once.
    const greeted = () => page.waitForResponse((answer) => answer.url().endsWith('/capabilities') && answer.ok())
    const approval = { data: { profile_id: items[0].id } }
    await Promise.all([showsPosters(page), greeted(), phone.request.post(`api/v1/link/${code}/approve`, approval)])
    // The sign-in leaves no cookie behind, so what survives the reload below must be kept
    // elsewhere.
    expect(await page.context().cookies(door.root)).toEqual([])

    // After a restart the token and the image grant come from the shell.
    const moved = door.root.replace('localhost', '127.0.0.1')
    house.control.set({ public_url: moved })
    await page.reload()
    await says(page, `Your server now runs at ${new URL(moved).host}.`)
    shell.refuse('OrvanSecrets.moveServer', 'locked')
    await press(page, 'Enter')
    await says(page, "Couldn't switch to the new address.")
    // Without a reason the call lifts the refusal, and the same key press can now succeed.
    shell.refuse('OrvanSecrets.moveServer')
    // The socket is kept for the sign-out at the end of this test, which has to see this very
    // connection close.
    const [hub] = await Promise.all([
      page.waitForEvent('websocket'),
      showsPosters(page),
      greeted(),
      press(page, 'Enter'),
    ])

    await press(page, ...Array(4).fill('ArrowDown'), 'Enter')
    await says(page, moved)
    await page.getByRole('button', { name: 'Check for updates' }).waitFor()
    await press(page, 'ArrowDown', 'ArrowDown', 'Enter')
    await says(page, 'This is the newest version.')
    // The second offer has to replace the first, which the label of the install button proves
    // below.
    for (const version of ['1.6.0', '1.7.0']) {
      shell.offerUpdate(version)
      await press(page, 'Enter')
      await says(page, `Orvan ${version} is available.`)
    }
    expect(await page.getByRole('button', { name: /^Install/ }).innerText()).toBe('Install 1.7.0')
    shell.refuse('OrvanUpdate.install', 'EINTEGRITY')
    await press(page, 'ArrowRight', 'Enter')
    await says(page, 'The update could not be verified')
    shell.refuse('OrvanUpdate.install')
    await press(page, 'Enter')
    await says(page, 'Confirm the installation')

    // The hub closes before the answer to the sign-out arrives.
    await page.route('**/auth/logout', async (route) => {
      // Begins to listen before the request is sent on, as the server may close the hub while it
      // is still answering. The page gets its answer after the close and must still restart
      // properly.
      const closed = hub.waitForEvent('close')
      const response = await route.fetch()
      await closed
      await route.fulfill({ response })
    })
    await page.getByRole('button', { name: 'Change server' }).focus()
    await restartBy(page, 'Enter')
    await page.getByLabel('Server address').waitFor()
  })

  it('waits for a locked key store, and keeps its page when the hub drops after a token has run out', async ({
    house: { control, household, openShell },
    visit,
  }) => {
    const shell = await openShell('android')
    const page = await visit({ ...tv, shell, as })
    shell.refuse('OrvanSecrets.session', 'locked')
    await page.goto('search')
    await focusIsOn(page, 'Try again')
    shell.refuse('OrvanSecrets.session')
    await Promise.all([page.waitForResponse('**/capabilities'), press(page, 'Enter')])
    await page.getByRole('searchbox').fill('keaton')
    await page.locator('.results .card').first().waitFor()

    // One second past the token's life: with 900 s the clock jumps 901,000 ms. Only the test's own
    // process sees this time, and there it stands still; the page keeps its own clock.
    const later = Date.now() + (household.settings.access_token_s + 1) * 1000
    vi.spyOn(Date, 'now').mockReturnValue(later)
    onTestFinished(() => void vi.restoreAllMocks())
    // Waits for a new socket and a first frame on it, which shows that the server took the
    // connection up again. The search text checked afterwards would be gone had the page reloaded.
    const greeted = page.waitForEvent('websocket').then((socket) => socket.waitForEvent('framereceived'))
    control.dropHub()
    await greeted
    expect(await page.getByRole('searchbox').inputValue()).toBe('keaton')
  })

  it('downloads, exports, deletes and imports a film, also with a token that has run out', async ({ house, visit }) => {
    const { control, household } = house
    const shell = await house.openShell('android')
    const page = await visit({ ...tv, shell, as })
    // Fails one request, so the page starts with an error and the Enter below is its retry.
    control.addFault({ path: '/api/v1/profiles', status: 503, times: 1 })
    await Promise.all([page.waitForResponse('**/capabilities'), page.goto('downloads')])
    await says(page, "Can't reach the server.")
    await press(page, 'Enter')
    await says(page, 'Nothing is downloaded to this device yet.')
    await says(page, 'Internal storage: 64.0 GB free')

    // Holds the job halfway; otherwise, with no preparing time, the 40% could pass unseen.
    control.holdJobs({ state: 'preparing' })
    await askForFilm(await visit({ as }))
    control.advance(household.settings.access_token_s + 1)
    await press(page, 'Enter')
    await says(page, 'Preparing on the server: 40%')
    await press(page, 'ArrowRight')
    control.holdJobs({})
    await says(page, 'On this device')
    // Polled, because the server may hear of the finished download later than the page shows it.
    await expect
      .poll(control.heldDownloads)
      .toContainEqual(expect.objectContaining({ item_id: FILM.id, state: 'ready' }))

    await page.getByRole('button', { name: 'Export to a folder' }).focus()
    await press(page, 'Enter')
    await says(page, 'Exported: 1')
    expect(JSON.parse(String(shell.stick.read('.orvan/export.json'))).app).toMatch(/^android\//)

    await page.getByRole('button', { name: `Delete ${FILM.name}` }).focus()
    await press(page, 'Enter')
    await says(page, 'Nothing is downloaded to this device yet.')
    expect(shell.drive.paths).toEqual([])
    // The delete button went away with its film, so the focus needs a new place, or the remote
    // would have nothing to act on.
    await focusIsOn(page, 'Export to a folder')

    // One pick is queued: the first import meets the empty folder, the next finds the export made
    // above. A third finds the film already there and counts 0.
    shell.picks.push(new Drive('empty', 'Empty folder'))
    await press(page, 'ArrowRight', 'Enter')
    await says(page, 'This folder holds no Orvan export')
    await press(page, 'Enter')
    await says(page, 'Imported: 1')
    await says(page, FILM.name)
    await press(page, 'Enter')
    await says(page, 'Imported: 0')

    await pressOn(page.getByRole('link', { name: 'Settings' }))
    await page.getByRole('button', { name: 'Sign out' }).focus()
    await restartBy(page, 'Enter')
    await page.getByRole('img', { name: /QR code/ }).waitFor()

    // The folder is the same for both front ends.
    const other = await house.openShell('android')
    other.picks.push(shell.stick)
    const full = await visit({ shell: other, as })
    await full.goto('trip')
    await full.getByRole('button', { name: 'Import from folder' }).click()
    await says(full, '1 item imported.')
  })

  it('leaves its downloads to the full version, which plays them without a network', async ({ house, visit }) => {
    const shell = await house.openShell('android')
    const page = await visit({ shell, as })
    // The visit does not ask for the lite version; the query in the address switches it on.
    await Promise.all([page.waitForResponse('**/capabilities'), page.goto('home?lite=on')])
    await askForFilm(await visit({ as }))
    await page.getByRole('link', { name: 'Downloads' }).click()
    await says(page, 'On this device')
    await page.getByRole('link', { name: 'Settings' }).click()
    await page.getByRole('button', { name: 'Switch to the full version' }).click()
    await page.locator('nav a[href="/trip"]').click()
    await says(page, FILM.name)

    // Both sides are cut: the server drops every request and the shell reports no network. The
    // page and the film must then come from the device.
    house.control.addFault({ path: '*', act: 'drop' })
    shell.setNetwork('none')
    await page.goto('home')
    await page.getByTestId('offline-item').click()
    // A position past one second shows that the film runs, not merely that a player has opened.
    await expect
      .poll(() => page.locator('video').evaluate((video: HTMLVideoElement) => video.currentTime))
      .toBeGreaterThan(1)
  })
})
