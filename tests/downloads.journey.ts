/*
 * Follows downloads from a title's menu to the shelf on the trip page, and on to files, playback
 * without a network, and deletion. The pages act as a user would, while the server's control
 * handle sets the pace of the work and tells what the server still holds. The first journey
 * depends strictly on its order: what it saves while online is what it plays once the network is
 * cut. The other two cover the remote and an album saved file after file.
 */
import type { Page } from 'playwright-core'
import { expect } from 'vitest'
import { it } from './app.ts'
import { focusIsOn, press, walkDownTo } from './remote.ts'

const ANNA = 'anna@orvan.test'
const FILM = 'A Cure for Echoes'

/**
 * The exact option matters for plain strings, where "Download" must not also match "Download all";
 * with a regular expression it has no effect.
 */
const button = (page: Page, name: string | RegExp) => page.getByRole('button', { name, exact: true })

/**
 * Opens the first button whose name begins with "More", then picks the entry by its full name.
 */
async function chooseInMenu(page: Page, entry: string) {
  await button(page, /^More/).first().click()
  await button(page, entry).click()
}

/**
 * Asks the server for the home rows with the page's own cookies, so the page has to be signed in.
 * It takes the first item of the new_music row and throws if there is no such row. The returned
 * child_count is what the journeys count their files against.
 */
async function openAlbum(page: Page): Promise<{ name: string; child_count: number }> {
  const { rows } = await (await page.request.get('api/v1/me/home')).json()
  const { item } = rows.find(({ kind }: { kind: string }) => kind === 'new_music').items[0]
  await page.goto(`album/${item.id}`)
  return item
}

/** No test can work the system's picker, so it answers a folder of the browser's private file system. */
function pretendFolderPicker() {
  const pick = async () => (await navigator.storage.getDirectory()).getDirectoryHandle('stick', { create: true })
  // With the save picker set to undefined, a script that looks for it finds none; the film's file
  // is awaited below as an ordinary browser download.
  Object.assign(window, { showDirectoryPicker: pick, showSaveFilePicker: undefined })
}

it('a film and an album are downloaded, taken along, played from the shelf and deleted', async ({
  house: { control },
  visit,
}) => {
  control.setOffline({ prepare_ms: 0 })
  const page = await visit({ as: ANNA })
  // An init script runs in each new document before the page's own scripts, so it has to be
  // registered ahead of the first navigation in openAlbum.
  await page.addInitScript(pretendFolderPicker)
  await page.request.put('api/v1/me/hints', { data: { enabled: false } })
  const album = await openAlbum(page)
  await chooseInMenu(page, 'Download to Orvan')
  await page.getByRole('radio', { name: /^Saver/ }).click()
  await button(page, 'Download').click()
  await page.getByRole('dialog').waitFor({ state: 'detached' })
  await page.goto('film/a-cure-for-echoes')
  await chooseInMenu(page, 'Download to Orvan')
  await button(page, 'Download').click()
  await page.getByRole('link', { name: 'Downloaded' }).click()
  const ready = page.getByText('Ready, works without a network')
  // The tracks of the album plus the one film: an album of 10 tracks must show 11 ready entries.
  await expect.poll(() => ready.count(), { timeout: 60_000 }).toBe(album.child_count + 1)

  // The wait begins before the click. Begun afterwards, it could miss a download that starts at
  // once. The export worker further down is awaited in the same way.
  const saving = page.waitForEvent('download')
  await button(page, `Save ${FILM} as a file`).click()
  expect((await saving).suggestedFilename()).toBe(`${FILM}.mp4`)
  await button(page, `Save all tracks of ${album.name}`).click()
  await page.getByText(`${album.child_count} files saved`).waitFor()
  const exporting = page.waitForEvent('worker', (worker) => worker.url().includes('export-worker'))
  await button(page, 'Export to folder').click()
  await page.getByText(`${album.child_count + 1} items exported.`).waitFor({ timeout: 60_000 })
  await exporting

  // The next page load happens with the network off, so the service worker has to be active before
  // the connection is cut.
  await page.evaluate(() => navigator.serviceWorker.ready)
  await page.waitForLoadState('networkidle')
  await page.context().setOffline(true)
  await page.goto('home')
  await page.getByRole('link', { name: album.name }).click()
  // Places count from 0 here and from 1 in the selector below, so both mean the second track.
  await page.getByTestId('offline-track').nth(1).click()
  await page.locator('li:nth-child(2) > [aria-current]').waitFor()
  await page.locator('[href$="/now-playing"]').first().click()
  await page.getByText('Downloaded, plays from this device').waitFor()
  // What says that there is no network takes its room from the cover, not from the buttons.
  await expect.poll(() => page.evaluate(() => document.documentElement.scrollHeight - innerHeight)).toBe(0)
  await page.goBack()
  await page.goBack()
  await page.getByRole('link', { name: FILM }).click()
  await page.waitForFunction(() => {
    const video = document.querySelector('video')
    // A blob address shows that the film comes from data held in the browser, and a time past 1
    // second shows that it really plays.
    return video?.src.startsWith('blob:') && video.currentTime > 1
  })
  // Its own page cannot be read now, and shows the way there all the same.
  await page.goto('film/a-cure-for-echoes')
  await page.getByRole('link', { name: FILM }).waitFor()

  await page.goto('trip')
  await button(page, `Delete ${FILM}`).click()
  // One entry fewer than before: 11 ready entries become 10 while the page is still offline.
  await expect.poll(() => ready.count()).toBe(album.child_count)
  await page.context().setOffline(false)
  // Asks the server, not the page. The deletion was made without a network, so the server can
  // learn of it only after the connection is back, hence the long wait.
  const held = () => control.heldDownloads().map(({ item_id }) => item_id)
  await expect.poll(held, { timeout: 30_000 }).not.toContain('a-cure-for-echoes')
})

it('the remote packs for a trip, then pauses, resumes and deletes', async ({ house: { control }, visit }) => {
  control.holdJobs({ state: 'preparing' })
  const page = await visit({ as: 'daniel@orvan.test', device: 'tv' })
  await page.goto('trip')
  await focusIsOn(page.getByRole('link', { name: 'Trip' }))
  await button(page, 'Pack for a trip').focus()
  await press(page, 'Enter')
  await page.getByRole('radio', { name: '2 h' }).click()
  await walkDownTo(button(page, 'Download all'))
  await press(page, 'Enter')
  await page.getByRole('dialog').waitFor({ state: 'detached', timeout: 60_000 })
  await focusIsOn(button(page, 'Pack for a trip'))

  const rows = page.locator('li[data-state]')
  // Counted before anything is deleted, so the check at the end does not depend on how many titles
  // were packed.
  const count = await rows.count()
  await walkDownTo(button(page, /^Pause/).first())
  await press(page, 'Enter')
  await focusIsOn(button(page, /^Resume/))
  await press(page, 'Enter')
  await focusIsOn(rows.first().getByRole('button', { name: /^Pause/ }))
  // From Pause one step to the right and Enter takes the row away. The focus must then stand on a
  // Pause button again and not be lost with the removed row.
  await press(page, 'ArrowRight', 'Enter')
  await expect.poll(() => rows.count()).toBe(count - 1)
  await focusIsOn(button(page, /^Pause/).first())
})

it('an album is downloaded file after file, and shows in the history and in the audit', async ({ visit }) => {
  const page = await visit({ as: ANNA })
  const names: string[] = []
  // Listening starts before the album is opened, so that no file is missed, and the names are kept
  // in the order in which the downloads begin.
  page.on('download', (download) => names.push(download.suggestedFilename()))
  const { child_count: total } = await openAlbum(page)
  await chooseInMenu(page, 'Download as file')
  await button(page, 'Download').click()
  await page.getByText(`${total} of ${total} files downloaded`).waitFor({ timeout: 90_000 })
  // Reads the number at the front of each file name. For three tracks the names must give 1, 2, 3,
  // which proves the order as well as that none is missing or doubled.
  await expect
    .poll(() => names.map((name) => Number.parseInt(name, 10)))
    .toEqual(Array.from({ length: total }, (_, place) => place + 1))

  await page.goto('trip')
  // A locator is looked up afresh at each use, so this one finds the entry in the trip list now
  // and the entry with the same file name on the sharing page later.
  const row = page.getByRole('listitem').filter({ hasText: names[0] })
  await row.getByRole('button', { name: 'Remove' }).click()
  await row.waitFor({ state: 'detached' })

  await page.goto('sharing')
  await button(page, 'File downloads').click()
  await row.getByRole('button', { name: 'View starts' }).click()
  await expect.poll(() => row.getByText(/From byte 0 .* Delivered\s/).count()).toBe(total)
})
