/*
 * Renders the download button, the sheets and the storage view in a browser, against a table of
 * API answers. A test passes answerApi the calls it expects, works the controls by role and name,
 * then checks the text on screen and the log of what was sent. The components share one `offline`
 * store, so its methods and getters are spied on rather than passed in. A second device stands
 * beside this one, and choosing it in the combobox changes which calls are made and with what
 * body.
 */
import { beforeEach, expect, test, vi } from 'vitest'
import { render } from 'vitest-browser-svelte'
import { profileState } from '#core/app/profiles.svelte.ts'
import { i18n } from '#core/i18n/i18n.svelte.ts'
import { answerApi, refusal, type Sent } from '#core/testing/api.ts'
import DownloadButton from '../DownloadButton.svelte'
import DownloadRow from '../downloads/DownloadRow.svelte'
import Storage from '../downloads/Storage.svelte'
import { offline } from '../offline.svelte.ts'
import RuleSheet from '../RuleSheet.svelte'
import type { DownloadRecord } from '../records.ts'
import { downloadRecord } from '../testing.ts'
import TripSheet from '../trip/TripSheet.svelte'

// The assertions look for English texts, so both namespaces have to be loaded before the first
// render.
await i18n.ready()
await i18n.ensure('browse', 'screens')

/**
 * The same object is expected back as `device` in requests for the phone, which shows that its own
 * capabilities are sent and not those of this browser.
 */
const media = { video_codecs: ['hevc'] }
const phone = {
  id: 'phone',
  name: 'Phone',
  kind: 'phone',
  profile_id: 'p',
  signed_in: true,
  capabilities: { offline_target: true, media },
}
/**
 * The default preset is the one that is not offered, so a sheet cannot simply tick the default and
 * has to settle on one of `ids`.
 */
const offer = (...ids: string[]) => ({
  presets: [...ids, 'tv_4k'].map((id) => ({ preset: { id }, offered: id !== 'tv_4k', size_bytes: 1e9 })),
  default_preset: 'tv_4k',
  duration_s: 100,
})
/**
 * Spread first into a test's table, so that an entry written after it replaces the one here. The
 * query is part of the key.
 */
const common = {
  'GET /devices': { items: [phone] },
  'POST /offline/presets': offer('phone', 'data_saver'),
  'GET /offline/rules?target_device_id=phone': { items: [] },
  'GET /offline/downloads?target_device_id=phone': { items: [] },
}
/**
 * In the order of sending, so `.at(-1)` is the latest and the length of the list tells how often
 * the call was made.
 */
const bodies = (sent: Sent[], call: string) => sent.filter((each) => each.call === call).map(({ body }) => body)
/**
 * The first call is refused with 400 and the later ones get the answer, which lets a test go
 * through the failure and the repeat with one table.
 */
const failingOnce = (answer: object) => vi.fn<() => object>(() => answer).mockReturnValueOnce(refusal(400, 'no'))

// The 5e10 free bytes are the 50 GB that the button shows and the `free_bytes` that the rule sheet
// sends. The profile has the id that the phone carries as `profile_id`. Errors on the console are
// silenced because several tests provoke a refusal.
beforeEach(() => {
  const profile = { id: 'p', name: 'Anna', color: '', kids: false, has_pin: false, selected: true }
  profileState.set({ items: [profile], max: 1 })
  vi.spyOn(offline, 'start').mockResolvedValue()
  vi.spyOn(offline, 'free').mockResolvedValue(5e10)
  vi.spyOn(offline, 'loadRules').mockResolvedValue()
  vi.spyOn(console, 'error').mockImplementation(() => {})
})

test('a title is sent to another device by what that one plays, and a failed start can be repeated', async () => {
  const sent = answerApi({ ...common, 'POST /offline/downloads': failingOnce({ items: [] }) })
  const onclose = vi.fn()
  const card = { id: 'f', name: 'Salt', kind: 'film' as const }
  const { getByRole, getByText } = await render(DownloadButton, { card, bare: true, onclose })
  // `tv_4k` is the default but not offered, and 720p, which is the `phone` preset, is ticked
  // instead.
  await expect.element(getByRole('radio', { name: '720p' })).toBeChecked()
  await expect.element(getByText('Free on this device: 50 GB')).toBeVisible()

  await getByRole('combobox').selectOptions('phone')
  await getByRole('radio', { name: '480p' }).click()
  // The free space was measured here and says nothing about the phone, so the line goes and the
  // request below carries no `free_bytes`.
  await expect.element(getByText('Free on this device')).not.toBeInTheDocument()
  expect(bodies(sent, 'POST /offline/presets').at(-1)).toEqual({ item_id: 'f', device: media })
  await getByRole('button', { name: 'Download' }).click()
  await expect.element(getByRole('alert')).toHaveTextContent('Could not start the download')
  await getByRole('button', { name: 'Download' }).click()
  // One call in all: the refused start left the sheet open, and the second one closed it.
  await expect.poll(() => onclose).toHaveBeenCalledOnce()
  expect(sent.at(-1)?.body).toMatchObject({ preset: 'data_saver', target_device_id: 'phone' })
})

// A failed download gets the same step as a paused one. The title is part of the button's name.
test.each<[Partial<DownloadRecord>, string]>([
  [{ state: 'waiting' }, 'Pause'],
  [{ state: 'paused', reason: 'network' }, 'Resume'],
  [{ state: 'failed', reason: 'gone' }, 'Resume'],
])('a download that is %j offers %s', async (fields, step) => {
  const download = downloadRecord({ title: 'Salt', ...fields })
  const { getByRole } = await render(DownloadRow, { download, onsave() {} })
  await expect.element(getByRole('button', { name: `${step} Salt` })).toBeVisible()
})

// The same waiting record reads differently by size: the full button says that it is being
// prepared, the compact one gives a percentage, which is 0 as no bytes have come.
test.each([
  [false, 'Preparing'],
  [true, 'Downloading 0%'],
])('the button of a waiting download is a link (compact: %s)', async (compact, name) => {
  vi.spyOn(offline, 'find').mockReturnValue(downloadRecord({ state: 'waiting' }))
  const { getByRole } = await render(DownloadButton, { card: { id: 'i', name: 'Salt', kind: 'film' }, compact })
  await expect.element(getByRole('link', { name })).toHaveAttribute('href', '/trip')
})

/**
 * The next episode is e2 of three, so two are upcoming and e1 is not counted. At 1000 s each they
 * come to 2000 s.
 */
const series = {
  'GET /items/s': { next_episode_id: 'e2' },
  'GET /items/s/children': { items: [{ id: 's1', kind: 'season', season_number: 1 }] },
  'GET /items/s1/children': { items: ['e1', 'e2', 'e3'].map((id) => ({ id, runtime_s: 1000 })) },
}

test('the rule sheet finds the rule that it was not given, and another device starts afresh', async () => {
  const rule = { series_id: 's', series_name: 'Tide', keep: 'all', preset: 'data_saver', blocked: false }
  // The sheet gets no rule as a prop and has to ask the store. Both switches are off here, unlike
  // in the fresh rule that is saved for the phone below.
  vi.spyOn(offline, 'ruleFor').mockReturnValue({ ...rule, wifi_only: false, delete_watched: false })
  const sent = answerApi({ ...common, ...series })
  const { getByRole, getByText } = await render(RuleSheet, { seriesId: 's', name: 'Tide', onclose() {} })
  // 2000 s at the 203,500 bytes per second of `data_saver` are 407,000,000 bytes.
  await expect.element(getByText('That is 2 episodes, about 407 MB')).toBeVisible()
  await expect.element(getByRole('radio', { name: 'Whole series' })).toBeChecked()
  expect(document.querySelector('[data-keep="all"] input')).toBeChecked()
  expect(document.querySelector('[data-preset="data_saver"] input')).toBeChecked()
  await expect.element(getByRole('button', { name: 'Stop keeping' })).toBeEnabled()
  // The list has to match in length too: one request has gone out by now, and it asks about the
  // next episode, not about the series.
  expect(bodies(sent, 'POST /offline/presets')).toMatchObject([{ item_id: 'e2', free_bytes: 5e10 }])

  await getByRole('combobox').selectOptions('phone')
  await getByRole('switch', { name: 'Only on Wi-Fi' }).click()
  await getByRole('button', { name: 'Save' }).click()
  // The table has no answer for the PUT, so this save ends in an alert. Its body is in the log all
  // the same.
  await expect.element(getByRole('alert')).toHaveTextContent('This series is not available to you.')
  // Nothing of this device's rule is carried over: `keep` is 3 and not all, the preset is `phone`
  // and watched episodes are deleted. Wi-Fi was switched by the click, so it had started as on.
  expect(bodies(sent, 'PUT /offline/rules/s?target_device_id=phone')).toEqual([
    { keep: '3', preset: 'phone', wifi_only: false, delete_watched: true, device: media },
  ])
})

// The rule comes from the phone's own list here, not from the store, and the DELETE names the
// phone in its query. Without that rule in the answer there would be nothing to stop.
test('a series is no longer kept on the device that was chosen', async () => {
  const rule = { series_id: 's', series_name: 'Tide', keep: 'all', preset: 'phone', blocked: false }
  const call = 'DELETE /offline/rules/s?target_device_id=phone'
  const sent = answerApi({
    ...common,
    ...series,
    'GET /offline/rules?target_device_id=phone': { items: [rule] },
    [call]: undefined,
  })
  const onclose = vi.fn()
  const { getByRole } = await render(RuleSheet, { seriesId: 's', name: 'Tide', onclose })
  await getByRole('combobox').selectOptions('phone')
  await getByRole('button', { name: 'Stop keeping' }).click()
  await expect.poll(() => onclose).toHaveBeenCalledOnce()
  // The DELETE is the last call in the log, so nothing is read again after it.
  expect(sent.at(-1)?.call).toBe(call)
})

// The refusal hits the series itself, which names the next episode. Until that is known there is
// no estimate and Save stays disabled; the second reading brings both episodes back.
test('the seasons that could not be read are read again', async () => {
  answerApi({ ...common, ...series, 'GET /items/s': failingOnce(series['GET /items/s']) })
  const { getByRole, getByText } = await render(RuleSheet, { seriesId: 's', name: 'Tide', onclose() {} })
  await expect.element(getByRole('alert')).toBeVisible()
  await expect.element(getByRole('button', { name: 'Save' })).toBeDisabled()
  await getByRole('button', { name: 'Try again' }).click()
  await expect.element(getByText('That is 2 episodes')).toBeVisible()
})

/**
 * The ids double as names, so the same word finds a title on screen and in a request.
 */
const row = (kind: string, itemKind: string, ...ids: string[]) => ({
  kind,
  items: ids.map((id) => ({ item: { id, name: id, kind: itemKind, runtime_s: 600 } })),
})
const rows = [row('new_films', 'film', 'One', 'Two', 'Three'), row('new_music', 'album', 'Held', 'Fresh')]

test('a trip is planned on the second try, and queuing stops at the limit of the account', async () => {
  // The quota code comes with its limit as a parameter, and the alert puts that number into its
  // text.
  const limit = refusal(422, 'download_quota.queued', { limit: 1 })
  // Taken from the front, one for each start: the first title is accepted and the second refused.
  const answers = [{ items: [] }, limit]
  const sent = answerApi({
    ...common,
    'GET /me/home?limit=12': failingOnce({ rows }),
    'POST /offline/downloads': () => answers.shift(),
  })
  const onclose = vi.fn()
  const { getByRole } = await render(TripSheet, { onclose })
  await expect.element(getByRole('alert')).toHaveTextContent('Could not prepare the plan')
  // No button for another try is pressed: choosing a device is what reads the home rows again, and
  // this time they are answered.
  await getByRole('combobox').selectOptions('phone')
  await expect.element(getByRole('slider', { name: 'up to 16 GB' })).toBeVisible()
  await getByRole('button', { name: 'Download all' }).click()
  await expect.element(getByRole('alert')).toHaveTextContent('At most 1 download can wait')
  // Three films are in the rows, but the refusal of the second ends the queue, so nothing is sent
  // for the third. The sheet then stays open with its message.
  expect(bodies(sent, 'POST /offline/downloads')).toMatchObject([{ item_id: 'One' }, { item_id: 'Two' }])
  expect(onclose).not.toHaveBeenCalled()
})

test('a trip leaves out the albums whose tracks are here, and a full device has no budget', async () => {
  // The store holds a track and no album. The album `Held` can be recognised only by the
  // `album.id` of that track.
  const track = downloadRecord({ itemId: 't', kind: 'track', album: { id: 'Held', name: '' } })
  vi.spyOn(offline, 'items', 'get').mockReturnValue([track])
  answerApi({ ...common, 'GET /me/home?limit=12': { rows } })
  const { getByRole, getByText } = await render(TripSheet, { onclose() {} })
  await getByRole('button', { name: 'Music' }).click()
  await expect.element(getByText('Fresh')).toBeVisible()
  await expect.element(getByText('Held')).not.toBeInTheDocument()

  // The sheet has already read the free space, so the new value counts only once the target
  // changes. Going to the phone and back makes it measure this device again.
  vi.mocked(offline.free).mockResolvedValue(0)
  await getByRole('combobox').selectOptions('phone')
  await getByRole('combobox').selectOptions('This device')
  // With a budget of 0 no title fits, so the plan is empty and there is nothing to queue.
  await expect.element(getByText('Not everything fits')).toBeVisible()
  await expect.element(getByRole('button', { name: 'Download all' })).toBeDisabled()
})

// Before the store is ready a total of 0 bytes would look like an empty device, although nothing
// has been read yet.
test('what is stored is not told before the storage is open', async () => {
  const status = vi.spyOn(offline, 'status', 'get').mockReturnValue('starting')
  const early = await render(Storage)
  await expect.element(early.getByText('Downloaded 0 bytes')).not.toBeVisible()
  // Without this both renders would be in the page and the same text could be found twice.
  await early.unmount()
  status.mockReturnValue('ready')
  const { getByText } = await render(Storage)
  await expect.element(getByText('Downloaded 0 bytes')).toBeVisible()
})

// The share is stored over stored plus pending: 30 of 40 is 75. With both at 0 the bar stands at 0
// instead of dividing by zero.
test.each([
  [0, 0, 0],
  [30, 10, 75],
  [40, 0, 100],
])('the bar shows %i bytes stored and %i to come as %i percent', async (stored, pending, percent) => {
  vi.spyOn(offline, 'status', 'get').mockReturnValue('ready')
  vi.spyOn(offline, 'transfer', 'get').mockReturnValue({ stored, pending })
  const { getByRole } = await render(Storage)
  const bar = getByRole('progressbar', { name: 'Download progress' })
  await expect.element(bar).toHaveAttribute('aria-valuenow', `${percent}`)
})
