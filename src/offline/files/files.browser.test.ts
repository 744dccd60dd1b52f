/*
 * Runs the download sheet, the history and their classes in a real browser against a faked API and
 * hub. `answerApi` maps calls to answers, `surroundings` catches the files handed to the browser
 * and speaks as the hub, and `download` builds a record from a string of letters. Tests let time
 * pass by moving the faked intervals, and use deferred answers to force an awkward order of
 * events.
 */
import { flushSync } from 'svelte'
import { beforeEach, expect, onTestFinished, test, vi } from 'vitest'
import { userEvent } from 'vitest/browser'
import { render } from 'vitest-browser-svelte'
import { serverMeta } from '#core/app/meta.svelte.ts'
import { router } from '#core/app/router.svelte.ts'
import { session } from '#core/app/session.svelte.ts'
import { type HubMessage, hub } from '#core/hub/hub.svelte.ts'
import { i18n } from '#core/i18n/i18n.svelte.ts'
import { answerApi, refusal } from '#core/testing/api.ts'
import { deferred } from '#core/testing/deferred.ts'
import { watchAs } from '#core/testing/viewer.ts'
import Downloads from '../downloads/Downloads.svelte'
import FileDownloadSheet from '../FileDownloadSheet.svelte'
import { offline } from '../offline.svelte.ts'
import { Delivery } from './delivery.svelte.ts'
import FileDownloadHistory from './FileDownloadHistory.svelte'
import { FileHistory } from './history.svelte.ts'
import type { FileDownload } from './records.ts'

// The tests find elements by their English texts, so these must be loaded before anything is
// rendered.
await i18n.ready()
await i18n.ensure('browse')

beforeEach(() => {
  // Only intervals are faked. The timeouts that the retrying expectations depend on stay real,
  // while the periodic refreshes wait for `advanceTimersByTime`.
  vi.useFakeTimers({ toFake: ['setInterval', 'clearInterval'] })
  return () => vi.useRealTimers()
})

const options = {
  presets: [{ id: 'phone', ready: false }],
  conversion_presets: ['data_saver'],
  convert: true,
  versions: [],
  original: {},
  count: 1,
}

/** A letter for each file: served, ready, preparing or failed. */
const download = (id: string, files: string, more: Partial<FileDownload> = {}): FileDownload => ({
  id,
  item_id: 'e',
  kind: 'preset',
  preset: 'phone',
  created_at: '2026-01-01T00:00:00Z',
  state: files.includes('p') ? 'preparing' : files.includes('f') ? 'failed' : 'ready',
  entries: [...files].map((letter, position) => ({
    name: `${id}${position}.mp4`,
    position,
    state: { p: 'preparing', f: 'failed' }[letter] ?? 'ready',
    ...('sr'.includes(letter) && { url: `/m/${id}${position}` }),
    ...(letter === 's' && { served_to_end_at: 'now' }),
  })),
  ...more,
})

/** The files that the browser was handed, and a way to speak as the hub. */
function surroundings() {
  // The click is replaced, so nothing is really downloaded; what is kept is the name in the link's
  // `download` attribute.
  const saved: string[] = []
  vi.spyOn(HTMLAnchorElement.prototype, 'click').mockImplementation(function (this: HTMLAnchorElement) {
    saved.push(this.download)
  })
  // The spy still calls the real `listen`. Since it remembers each call, `tell` also reaches
  // listeners that have unsubscribed in the meantime.
  const listen = vi.spyOn(hub, 'listen')
  const tell = (message: HubMessage) => {
    for (const [listener] of listen.mock.calls) listener(message)
  }
  return { saved, fileDone: (download_id: string) => tell({ type: 'file_download.entry_done', data: { download_id } }) }
}

const sheet = (more: object = {}) => render(FileDownloadSheet, { id: 'e', name: 'Pilot', onclose() {}, ...more })

test('prepared files wait for a press, and then follow one another', async () => {
  const { saved, fileDone } = surroundings()
  let files = 'pp'
  // Only the episode `e` can be converted, the season `s` cannot. That difference drives the first
  // steps below.
  const sent = answerApi({
    'POST /downloads/files/presets': ({ body }) => ({ ...options, convert: (body as FileDownload).item_id === 'e' }),
    'POST /downloads/files': download('a', 'pp'),
    'GET /downloads/files/a': () => download('a', files),
  })
  const { getByRole, getByText } = await sheet({ season: 's' })
  await getByRole('radio', { name: 'Convert while' }).click()
  await getByRole('button', { name: 'Whole season' }).click()
  // The wish to convert was made for the episode. The season does not offer it, so the choice
  // falls back to the original.
  await expect.element(getByRole('radio', { name: 'Original' })).toBeChecked()
  await getByRole('radio', { name: 'Prepared format' }).click()
  await getByRole('button', { name: 'Prepare files' }).click()
  await expect.element(getByText('Preparing. You’ll get')).toBeVisible()
  const start = sent.find(({ call }) => call === 'POST /downloads/files')
  expect(start?.body).toMatchObject({ item_id: 's', kind: 'preset', preset: 'phone' })

  files = 'rr'
  // This is the refresh interval of `Delivery`, which now learns that both files are ready.
  vi.advanceTimersByTime(3000)
  await expect.element(getByText('Ready to download')).toBeVisible()
  // Ready files are not handed over by themselves as long as nobody has started one here.
  expect(saved).toEqual([])
  await getByRole('button', { name: 'Download', exact: true }).click()
  await expect.element(getByText('Starting the download…')).toBeVisible()
  // The first file now counts as served to its end. The hub's message makes the sheet fetch again,
  // and the second file, at position 1 after the started 0, follows without a press.
  files = 'sr'
  fileDone('a')
  await expect.element(getByText('1 of 2 files downloaded')).toBeVisible()
  expect(saved).toEqual(['a0.mp4', 'a1.mp4'])
})

test('a late answer about the failed download does not undo Retry', async () => {
  const { saved, fileDone } = surroundings()
  const late = deferred<FileDownload>()
  // The first fetch of `old` shows the failure; the second one hangs until the test resolves it.
  const answers: unknown[] = [download('old', 'fr'), late.promise]
  answerApi({
    'GET /downloads/files/old': () => answers.shift(),
    'POST /downloads/files': download('new', 'rr'),
    'GET /downloads/files/new': download('new', 'sr'),
  })
  const { getByRole } = await sheet({ downloadId: 'old' })
  await expect.element(getByRole('alert')).toBeVisible()
  // Sets off the second fetch, which is still open when Retry puts `new` in the place of `old`.
  fileDone('old')
  await getByRole('button', { name: 'Retry' }).click()
  await expect.element(getByRole('button', { name: 'Continue' })).toHaveFocus()
  // The answer belongs to an id that is no longer current, so it must be dropped.
  late.resolve(download('old', 'fr'))
  // The message is repeated because a refresh that is still running ignores it. Repeating does no
  // harm: once `new1` has started, its position is no longer above the started one.
  await vi.waitFor(() => {
    fileDone('new')
    expect(saved).toEqual(['new0.mp4', 'new1.mp4'])
  })
})

/**
 * Opens the downloads page for an account that may download files and has one download with two
 * ready files.
 */
async function openTrip() {
  vi.spyOn(offline, 'start').mockResolvedValue()
  watchAs({ may_download_file: true })
  answerApi({
    'GET /downloads/files?limit=30': { items: [download('a', 'rr')] },
    'GET /downloads/files/a': download('a', 'rr'),
  })
  return render(Downloads, { route: router.route })
}

test('a child finds none of the files that the grown-ups have taken home, nor the one that is on its way', async () => {
  surroundings()
  const { getByRole } = await openTrip()
  await getByRole('button', { name: 'Download' }).click()
  await expect.element(getByRole('dialog')).toBeVisible()
  // The profile changes to a child's while the sheet is open.
  watchAs({ may_download_file: true }, { id: 'k', kids: true })
  flushSync()
  // `elements()` looks once and does not wait, so the sheet has to be gone as soon as the state is
  // flushed.
  expect(getByRole('dialog').elements()).toHaveLength(0)
  await expect.element(getByRole('heading', { name: 'Files for download' })).not.toBeInTheDocument()
})

test('a notification leads a child to the file that it has saved itself', async () => {
  surroundings()
  router.go('/trip?file=a')
  vi.spyOn(offline, 'start').mockResolvedValue()
  watchAs({ may_download_file: true }, { id: 'k', kids: true })
  // The list of downloads has no answer here, because a child's page must not ask for it. The last
  // expectation checks that no such call was sent.
  const sent = answerApi({ 'GET /downloads/files/a': download('a', 'r') })
  const { getByRole } = await render(Downloads, { route: router.route })
  await expect.element(getByRole('dialog').getByText('Ready to download')).toBeVisible()
  await userEvent.keyboard('{Escape}')
  await expect.element(getByRole('dialog')).not.toBeInTheDocument()
  expect([router.search, sent.some(({ call }) => call.startsWith('GET /downloads/files?'))]).toEqual(['', false])
})

test('the sheet that hands over file after file outlives a short outage', async () => {
  surroundings()
  const { getByRole, getByText } = await openTrip()
  await getByRole('button', { name: 'Download' }).click()
  await expect.element(getByText('0 of 2 files downloaded').last()).toBeVisible()
  // Registered before going offline, so that the page is told it is online again even if an
  // expectation fails.
  onTestFinished(() => void dispatchEvent(new Event('online')))
  dispatchEvent(new Event('offline'))
  flushSync()
  // Looks at once: the sheet must not vanish even for a moment.
  expect(getByRole('dialog').elements()).toHaveLength(1)
})

test('whoever is refused is offered no files any more', async () => {
  surroundings()
  watchAs({ may_download_file: true })
  // The server and the account both allow files at first. The answers to `/me` and `/meta` below
  // take that back once the 403 has caused a refresh.
  const meta = { instance_id: 'i', version: '1', features: ['download_file'] }
  serverMeta.meta = meta as never
  answerApi({
    'POST /downloads/files/presets': refusal(403, 'download_not_allowed'),
    'GET /me': { ...session.account, may_download_file: false },
    'GET /meta': { ...meta, features: [] },
  })
  const { getByRole } = await sheet()
  await expect.element(getByRole('button', { name: 'Retry' })).toBeVisible()
  // Polled because the two refreshes run on their own and nothing in the sheet waits for them.
  await expect.poll(() => [session.account?.may_download_file, serverMeta.meta?.features]).toEqual([false, []])
})

test('no file starts once the sheet is closed', async () => {
  const { saved } = surroundings()
  const answer = deferred<FileDownload>()
  answerApi({ 'POST /downloads/files': () => answer.promise })
  const delivery = new Delivery()
  const close = delivery.follow()
  const starting = delivery.start({ item_id: 'e', kind: 'original' })
  // Closing comes before the server's answer. The start itself still succeeds, hence `true`, but
  // the file is no longer handed over.
  close()
  answer.resolve(download('a', 'r'))
  expect(await starting).toBe(true)
  expect(saved).toEqual([])
})

test('the address opens a download, which may be gone; closing it leaves the address clean', async () => {
  // The slash in the id must be escaped, or it would split the path in two.
  answerApi({ 'GET /downloads/files?limit=30': { items: [] }, 'GET /downloads/files/a%2Fb': refusal(410, 'gone') })
  router.go('/trip?file=a/b', true)
  const { getByRole, container } = await render(FileDownloadHistory)
  await expect.element(getByRole('alert')).toHaveTextContent('This download link has ended')
  // A `cancel` event is what a browser sends to a dialog on Escape.
  getByRole('dialog')
    .element()
    .dispatchEvent(new Event('cancel', { cancelable: true }))
  // With the dialog closed and no downloads listed, the history shows nothing.
  await expect.poll(() => container.textContent?.trim()).toBe('')
  expect(router.search).toBe('')
})

test('the history pages, keeps what could not be removed, and looks again while something is prepared', async () => {
  // Reassigned further down; the answer is a function so that it reads the current value.
  let first = download('a', 'p')
  answerApi({
    'GET /downloads/files?limit=30': () => ({ items: [first], next_cursor: 'c' }),
    'GET /downloads/files?limit=30&cursor=c': { items: [first, download('b', 's'), download('c', 's')] },
    'DELETE /downloads/files/b': undefined,
    'DELETE /downloads/files/c': refusal(409, 'conflict'),
  })
  const { getByRole, getByText } = await render(FileDownloadHistory)
  const names = () =>
    getByText('0.mp4')
      .elements()
      .map(({ textContent }) => textContent)
  await getByRole('button', { name: 'Show more' }).click()
  // The third row goes first, and its refusal leaves the list as it was. Starting with the second
  // would move the rows up and change what `nth` finds.
  await getByRole('button', { name: 'Remove' }).nth(2).click()
  await getByRole('button', { name: 'Remove' }).nth(1).click()
  await expect.element(getByRole('alert')).toBeVisible()
  // `a` came with both pages but is listed once.
  await expect.poll(names).toEqual(['a0.mp4', 'c0.mp4'])

  first = download('a', 'f')
  // The reload only happens because `a` is still shown as preparing. It fetches the first page
  // alone, so `c` drops out of the list.
  vi.advanceTimersByTime(5000)
  await expect.element(getByRole('button', { name: 'Retry' })).toBeVisible()
  expect(names()).toEqual(['a0.mp4'])
})

test('a download that is gone already counts as removed, and a late page does not bring it back', async () => {
  const late = deferred<object>()
  answerApi({ 'GET /downloads/files?limit=30': () => late.promise, 'DELETE /downloads/files/a': refusal(404, 'gone') })
  const history = new FileHistory()
  const loading = history.load()
  // The removal ends while the list is still on its way, and the 404 counts as success.
  await history.remove('a')
  late.resolve({ items: [download('a', 's'), download('b', 's')] })
  await loading
  expect(history.page.items).toMatchObject([{ id: 'b' }])
  expect(history.loading.failure).toBeUndefined()
})
