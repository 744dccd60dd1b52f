/*
 * Journeys through the lite front end, mostly on a TV page where the focus tells where the remote
 * stands: keys go in, then the focused element, a heading or the address is checked. Beside the
 * page, the house's control ends sessions, injects faults, adds titles and swaps the build, while
 * a second visit can act as the phone that approves a code or hands over a film. Faults and builds
 * are put back by the tests that set them, as one left standing could spoil the next test.
 */
import type { Page } from 'playwright-core'
import { describe, expect, inject, onTestFinished } from 'vitest'
import { it } from './app.ts'
import { press, pressOn } from './remote.ts'

/* Every page here lacks all that the oldest engines lack, and is worked with a remote's keys. */

const tv = { device: 'tv', lite: true } as const
const as = 'olga@orvan.test'

/** Asked of the page from outside: a script inside it would need what was taken away. */
const focusIsOn = (page: Page, text: string | RegExp) => page.locator(':focus', { hasText: text }).waitFor()
const heading = (page: Page, name: string) => page.getByRole('heading', { level: 1, name, exact: true }).waitFor()
/**
 * Asks that the bar is attached, not visible, so the clock can be read while the controls are
 * hidden. The looser pattern used below, digit, slash, digit, fits a text such as 10:05 / 112:49.
 */
const clockShows = (page: Page, time: RegExp) =>
  page.locator('.player .bar', { hasText: time }).waitFor({ state: 'attached' })

describe('the lite front end', () => {
  it('signs in by code, browses, comes back to the same card and signs out with its session', async ({
    house,
    visit,
  }) => {
    const page = await visit(tv)
    await page.goto('')
    await page.getByRole('img', { name: /QR code/ }).waitFor()
    // Checks the ground the other steps stand on: if the page still had these two functions,
    // passing would say nothing about old engines. The expression goes in as a string and yields
    // one string to compare.
    expect(await page.evaluate('[typeof [].flatMap, typeof Element.prototype.replaceChildren].join()')).toBe(
      'undefined,undefined',
    )
    const phone = await visit({ as: 'anna@orvan.test' })
    const { items } = await (await phone.request.get('api/v1/profiles')).json()
    const code = await page.getByRole('heading').innerText()
    await phone.request.post(`api/v1/link/${code}/approve`, { data: { profile_id: items[0].id } })
    await page.getByRole('heading', { name: 'Continue watching' }).waitFor()

    // Remembered to tell whether the removal below throws the focus back to this card.
    const first = await page.locator('.card .name').first().innerText()
    await press(page, 'ArrowRight', 'ArrowDown', 'Enter')
    await focusIsOn(page, 'Remove from Continue watching')
    await press(page, 'Enter')
    await page.locator('.card:focus').waitFor()
    expect(await page.locator('.card:focus .name').innerText()).not.toBe(first)

    await press(page, 'ArrowLeft', 'ArrowDown', 'Enter')
    await page.locator('.vgrid a').first().waitFor()
    await focusIsOn(page, 'Films')
    // Goes well down the grid, so that coming back has to restore the scrolled place and not just
    // the card.
    await press(page, 'ArrowRight', ...Array(12).fill('ArrowDown'), 'ArrowRight', 'ArrowLeft')
    await page.locator('.vgrid :focus').waitFor()
    const name = await page.locator(':focus .name').innerText()
    // The box is measured against the viewport, so an equal box later means the same card at the
    // same scroll position.
    const place = await page.locator(':focus').boundingBox()
    await press(page, 'Enter')
    await heading(page, name)
    await focusIsOn(page, /Play|Continue/)
    // Collects library requests from here on. That it stays empty after Escape shows the grid came
    // back from what the page had kept, without asking the server again.
    const asked: string[] = []
    page.on('request', (request) => request.url().includes('/libraries') && asked.push(request.url()))
    await press(page, 'Escape')
    await focusIsOn(page, name)
    expect(await page.locator(':focus').boundingBox()).toEqual(place)
    expect(asked).toEqual([])

    await press(page, 'Escape')
    await page.locator('.row .card:focus').waitFor()
    await press(page, 'Escape', 'ArrowUp', 'Enter')
    await page.getByRole('searchbox').waitFor()
    await press(page, 'ArrowRight')
    await page.keyboard.type('keaton')
    await page.getByRole('button', { name: /^Buster Keaton \(\d+\)$/ }).waitFor()
    await press(page, 'ArrowDown')
    await focusIsOn(page, 'Keaton')
    await press(page, 'ArrowDown')
    await page.locator('.card:focus').waitFor()

    await page.goto('settings')
    await focusIsOn(page, 'Settings')
    await press(page, 'Enter')
    await focusIsOn(page, 'Same as the system')
    await press(page, 'ArrowRight', 'Enter')
    await heading(page, 'Настройки')
    await focusIsOn(page, 'Русский')
    // Counted after the focus has reached the Russian label; on a page not yet translated, the
    // count would be 0 whatever it offered.
    expect(await page.getByRole('button', { name: 'Перейти на полную версию' }).count()).toBe(0)

    // Anna's sessions, because her phone approved the code and so the TV is signed in as her. The
    // page goes back to the code screen unprompted, and keeps its language.
    house.control.endSessions('anna@orvan.test')
    await page.getByText('Откройте этот адрес на телефоне').waitFor()
  })

  it('asks for a code when its sign-in has ended, also where the hub cannot tell', async ({
    house: { control },
    visit,
  }) => {
    onTestFinished(control.clearFaults)
    // With its socket dropped the page gets no word of the ended session, and learns of it from
    // the next request, here the one for the films. The address stays that of the screen asked
    // for.
    control.addFault({ path: '/api/v1/ws', act: 'drop' })
    const page = await visit({ ...tv, as })
    await page.goto('home')
    await page.locator('.card').first().waitFor()
    control.endSessions(as)
    await pressOn(page.getByRole('link', { name: 'Films' }))
    await page.getByRole('img', { name: /QR code/ }).waitFor()
    expect(page.url()).toMatch(/library\/films$/)
  })

  it('keeps the arrows to the row', async ({ visit }) => {
    const page = await visit({ ...tv, as })
    await page.goto('home')
    const rows = page.locator('.rowgroup')
    // Waiting for the fourth row matters, because all() takes the rows present at that moment and
    // does not wait for more.
    await rows.nth(3).waitFor()
    for (const row of await rows.all()) {
      const cards = row.locator('.card')
      const last = cards.last()
      await last.focus()
      await press(page, 'ArrowRight')
      await expect.poll(() => last.evaluate((card) => card === document.activeElement)).toBe(true)
      // One step back from the last card must stay inside the row, so each row needs at least two
      // cards; from a lone card this key would lead to the rail.
      await press(page, 'ArrowLeft')
      expect(await row.locator(':focus').count()).toBe(1)
      await cards.first().focus()
      await press(page, 'ArrowLeft')
      await focusIsOn(page, 'Home')
      // Focusing the last card first can scroll the row, which may leave earlier cards further
      // left than the rail. ArrowLeft on Home must not jump to one of them.
      await last.focus()
      await page.getByRole('link', { name: 'Home', exact: true }).focus()
      await press(page, 'ArrowLeft')
      await focusIsOn(page, 'Home')
    }
  })

  it('opens a title however OK is pressed', async ({ house: { control }, visit }) => {
    onTestFinished(control.clearFaults)
    const page = await visit({ ...tv, as })
    await page.goto('home')
    await page.locator('.rowgroup').nth(1).locator('.card').first().focus()
    // Half a second of delay makes the loading text visible and lets the second Enter fall into
    // that time.
    control.addFault({ path: '/api/v1/items/*', delay_ms: 500 })
    await press(page, 'Enter', 'Enter')
    await page.getByText('Loading', { exact: true }).waitFor()
    // Held, until the title is there.
    await page.keyboard.down('Enter')
    await focusIsOn(page, /Play|Continue|Watch/)
    // A second down without an up counts as a repeat of a held key. The title's play button has
    // the focus by now, and the repeat must not start the film.
    await page.keyboard.down('Enter')
    await page.keyboard.up('Enter')
    expect(await page.locator('.player').count()).toBe(0)
  })

  it('leaves whoever has gone back to the rail there when the title comes', async ({ visit }) => {
    const page = await visit({ ...tv, as })
    // A gate for the title's answer: requests wait on the promise until answer() is called, and
    // pass straight through afterwards. The executor runs at once, so the empty function is
    // replaced before anyone can call it.
    let answer = () => {}
    const asked = new Promise<void>((resolve) => (answer = resolve))
    await page.route('**/api/v1/items/*', (route) => asked.then(() => route.continue()))
    await page.goto('home')
    await pressOn(page.locator('.rowgroup').nth(1).locator('.card').first())
    await page.getByText('Loading', { exact: true }).waitFor()
    await press(page, 'ArrowLeft')
    // A locator is looked up anew at each use, so the count at the end tells where the focus is
    // after the title has come.
    const rail = page.locator('nav :focus')
    await rail.waitFor()
    answer()
    await page
      .getByRole('button', { name: /^(Play|Continue)/ })
      .first()
      .waitFor()
    expect(await rail.count()).toBe(1)
  })

  it('scrolls a long description to its end', async ({ visit }) => {
    const page = await visit({ ...tv, as })
    await page.route('**/api/v1/items/*', async (route) => {
      const response = await route.fetch()
      // Keeps the real answer and swaps one field: 11 characters repeated 2000 times make 22,000,
      // far more than a screen holds.
      await route.fulfill({ response, json: { ...(await response.json()), overview: 'On and on. '.repeat(2000) } })
    })
    await page.goto('film/a-cure-for-echoes')
    const end = page.getByText(/^Cast: /)
    await end.waitFor()
    await press(page, 'ArrowRight')
    const isInView = () => end.evaluate((line) => line.getBoundingClientRect().bottom <= innerHeight)
    // Must be false at first, or the loop below would prove nothing. The loop stops at the first
    // press that brings the line into view, and gives up after 30.
    expect(await isInView()).toBe(false)
    for (let presses = 0; presses < 30 && !(await isInView()); presses++) await press(page, 'ArrowDown')
    expect(await isInView()).toBe(true)
  })

  it("ends at the title when a phone's Back closes the film, and tells of a film that does not start", async ({
    house: { control },
    visit,
  }) => {
    onTestFinished(control.clearFaults)
    const page = await visit({ device: 'phone', lite: true, as: 'anna@orvan.test' })
    await page.goto('library/films')
    await page.locator('.vgrid a').first().click()
    const play = page.getByRole('button', { name: /^(Play|Continue)/ }).first()
    await play.click()
    await clockShows(page, /\d \/ \d/)
    // Read while the film plays, and equal after Back: the player adds a step to the history
    // without changing the address. The second Back then leads to the grid.
    const title = page.url()
    await page.goBack()
    await page.locator('.player').waitFor({ state: 'detached' })
    await play.waitFor()
    expect(page.url()).toBe(title)
    await page.goBack()
    await page.locator('.vgrid a').first().waitFor()

    control.addFault({ path: '/api/v1/playback/*', status: 503, code: 'server_busy.streams' })
    await page.goto('home')
    await page.locator('.continue-tile .card').first().click()
    await page.getByText('Playback failed').waitFor()
  })

  it('takes a film with its subtitles from a phone, obeys it, and goes on where it stopped', async ({
    house,
    visit,
  }) => {
    const film = 'a-coat-for-every-weather'
    house.control.changeTitle({ item_id: film, file: { container: 'mkv' }, subtitle_tracks: [{ codec: 'subrip' }] })
    const page = await visit({ ...tv, as })
    // The server should know what this TV can play before the phone hands it the film.
    const reported = page.waitForResponse('**/me/device/capabilities')
    await page.goto(`film/${film}`)
    await reported
    await page.getByRole('button', { name: 'Play', exact: true }).waitFor()
    await press(page, 'ArrowRight')

    const phone = await visit({ as, device: 'phone' })
    await phone.goto('home')
    await phone.goto(`play/${film}?t=600`)
    // Yields undefined without a video and 0 before anything has played; both are falsy, so the
    // wait goes on until playback has begun.
    await phone.waitForFunction(() => document.querySelector('video')?.played.length)
    await Promise.all([phone.waitForResponse(/subtitles/), press(phone, 'c')])
    const started = page.waitForResponse('**/start')
    await phone.evaluate(() => dispatchEvent(new Event('orvan:handoff')))
    await phone
      .getByRole('dialog')
      .getByRole('button', { name: /^Continue on/ })
      .click()
    // The phone began at t=600, which is 10:00, so the TV has to take over within that minute.
    await clockShows(page, /^10:\d\d \/ 112:49$/)
    // The TV gets the subtitles as part of the picture, and for this the phone must have them
    // switched on before the handoff.
    expect(await (await started).json()).toMatchObject({ subtitle_tracks: [{ delivery: 'burned' }] })
    await phone.getByRole('button', { name: 'Pause', exact: true }).click()
    await page.locator('.player.paused').waitFor()

    const stream = page.waitForRequest(/simple\.mp4\?t=/)
    // Sixty steps move the film ten minutes, 10 s each: 600 + 60 × 10 = 1200 s, or 20:00. The new
    // place needs a new stream, and the film pauses no longer.
    await press(page, ...Array(60).fill('ArrowRight'))
    await stream
    await clockShows(page, /^20:\d\d \//)
    await page.locator('.player:not(.paused)').waitFor()
    await press(page, 'Escape')
    await focusIsOn(page, /^Continue from 20:\d\d$/)
    await press(page, 'Enter')
    await clockShows(page, /^20:\d\d \//)
  })

  it('plays an episode from home and returns to its series', async ({ visit }) => {
    const page = await visit({ ...tv, as: 'anna@orvan.test' })
    await page.goto('home')
    await page
      .locator('.continue-tile .card', { hasText: /×.* left/ })
      .first()
      .focus()
    await press(page, 'Enter')
    await clockShows(page, /\d \/ \d/)
    // Held, as people do who are used to slow TVs.
    for (let times = 0; times < 5; times++) await page.keyboard.down('Escape')
    await page.keyboard.up('Escape')
    await focusIsOn(page, /^Continue \d+×\d+ from/)
    expect(page.url()).toMatch(/\/series\/[^/]+\?episode=/)
    await press(page, 'ArrowDown')
    await focusIsOn(page, 'Season')
    await press(page, 'ArrowDown')
    await page.locator('.ep:focus').waitFor()
  })

  it('follows a requested title until it is in the library', async ({ house, visit }) => {
    const page = await visit({ ...tv, as: 'anna@orvan.test' })
    await page.goto('library/films')
    const card = page.locator('.card', { hasText: 'An Engine for the Gardener' })
    // The last part of the link is the encoded ref, which control.arrive needs in plain form.
    const ref = decodeURIComponent((await card.getAttribute('href'))?.split('/').at(-1) ?? '')
    await card.focus()
    await press(page, 'Enter')
    await page.getByText(/^Directed by /).waitFor()
    // Indexing is held so that the state between arrival and playing can be seen; once released,
    // the page offers Play.
    house.control.holdIndexing(true)
    house.control.arrive(ref)
    await page.getByText('Available', { exact: true }).waitFor()
    house.control.holdIndexing(false)
    await focusIsOn(page, /^Play$/)
    // No percent sign is left in the address, so the page has gone over from the encoded ref to
    // the title's id in the library.
    expect(page.url()).toMatch(/\/film\/[^/%]+$/)
  })

  it('tells of a screen that does not load, of a lost server and of a new build', async ({ house, visit }) => {
    const { control } = house
    // The build is swapped below, and later tests need the usual one back.
    onTestFinished(() => control.setBuild(inject('dist')))
    const page = await visit({ ...tv, as })
    control.addFault({ path: '/lite/lite-browse.js', act: 'bare' })
    control.addFault({ path: '/api/v1/*', act: 'html' })
    await page.goto('home')
    await page.getByText('Lost connection to the server.').waitFor()
    await page.getByText('Could not load this screen.').waitFor()

    control.clearFaults()
    // Swapped before the retry, so that the page now loads finds a server with a newer build than
    // its own.
    await control.setBuild(inject('nextDist'))
    await press(page, 'Enter')
    await page.locator('.card:focus').waitFor()
    await page.getByRole('button', { name: 'Update ready: press OK' }).waitFor()
    await expect.poll(() => page.locator('.banner').count()).toBe(0)
    await page.locator('.row').first().locator('.card').last().focus()
    // Here the arrow does leave the row: while an update is ready, its button lies to the right of
    // the last card, and ArrowLeft leads back.
    await press(page, 'ArrowRight')
    await focusIsOn(page, 'Update ready')
    await press(page, 'ArrowLeft')
    await page.locator('.card:focus').waitFor()
  })
})
