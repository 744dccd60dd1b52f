/*
 * Runs the screen of devices and sign-ins in a real browser against a table of API answers. Each
 * test opens the screen through open, acts on it by its visible labels, and checks texts, focus or
 * the recorded requests. A test may change the table between two clicks to alter what the server
 * says next. The hub is spied on in one test and fed by a stubbed socket in another.
 */
import { flushSync } from 'svelte'
import { beforeEach, expect, onTestFinished, test, vi } from 'vitest'
import { page } from 'vitest/browser'
import { render } from 'vitest-browser-svelte'
import { type Account, session } from '#core/app/session.svelte.ts'
import { type DevicePresence, hub } from '#core/hub/hub.svelte.ts'
import { i18n } from '#core/i18n/i18n.svelte.ts'
import { answerApi, refusal } from '#core/testing/api.ts'
import { Reading } from '#core/ui/reading.svelte.ts'
import type { AccountSession, Device } from '../../records.ts'
import SessionsScreen from './SessionsScreen.svelte'

const button = (name: string) => page.getByRole('button', { name, exact: true })
const ago = (seconds: number) => new Date(Date.now() - seconds * 1000).toISOString()

const laptop: Device = {
  id: 'laptop',
  name: 'Laptop',
  kind: 'desktop',
  online: true,
  last_seen_at: ago(7200),
  signed_in: true,
  offline_bytes: 0,
  current: true,
  capabilities: { remote_target: false },
}
/**
 * Takes over the laptop's last_seen_at of 7200 s ago, hence the expected "2 hours ago"; its
 * 3,400,000,000 bytes show as 3.4 GB.
 */
const tablet: Device = {
  ...laptop,
  id: 'tablet',
  name: 'Tablet',
  online: false,
  signed_in: false,
  offline_bytes: 3_400_000_000,
  current: false,
}
const here: AccountSession = {
  id: 'here',
  device_name: 'Laptop',
  device_kind: 'desktop',
  last_seen_at: ago(0),
  ip: '10.0.0.2',
  current: true,
  signin_link: false,
  new_device: true,
}
const there: AccountSession = { ...here, id: 'there', device_name: 'Phone', current: false }

type Answers = Parameters<typeof answerApi>[0]

/**
 * The given answers are spread last and so replace the defaults. The returned table is the very
 * object passed to answerApi, which lets tests change it later.
 */
async function open(answers: Answers = {}) {
  const table: Answers = {
    'GET /devices': { items: [laptop, tablet] },
    'GET /me/sessions': {
      items: [
        { ...here, last_seen_at: ago(85) },
        { ...there, last_seen_at: ago(91) },
      ],
    },
    ...answers,
  }
  const sent = answerApi(table)
  await render(SessionsScreen)
  // Waits until the list has arrived, so tests can click at once.
  await expect.element(button('Rename: Tablet')).toBeVisible()
  return { table, sent }
}

beforeEach(async () => {
  // The texts have to be loaded before rendering, since the tests find elements by their English
  // wording.
  await i18n.ensure('account', 'auth', 'screens')
  session.signedIn({ id: 'a', session_id: 's' } as Account)
})

test('says who is online: the hub when it is open, else the list', async () => {
  await open()
  const devices = page.getByRole('region', { name: 'Devices' })
  await expect.element(devices.getByText('Online')).toBeVisible()
  await expect.element(devices.getByText('Last seen 2 hours ago, signed out, 3.4 GB downloaded')).toBeVisible()

  // From here the hub contradicts the list: it knows the tablet alone, which the list calls
  // offline.
  vi.spyOn(hub, 'status', 'get').mockReturnValue('open')
  vi.spyOn(hub, 'presence', 'get').mockReturnValue(new Map([['tablet', {} as DevicePresence]]))
  await open()
  await expect.element(page.getByText('Online, signed out, 3.4 GB downloaded')).toBeVisible()
  expect(page.getByText('Online', { exact: true }).elements()).toHaveLength(1)
})

test('a name that the server refuses stays to be corrected', async () => {
  const { table, sent } = await open({ 'PATCH /devices/tablet': refusal(422, 'validation_failed') })
  await button('Rename: Tablet').click()
  await page.getByLabelText('Name of the device').fill('☃')
  await button('Save').click()
  await expect.element(page.getByRole('alert')).toHaveTextContent('Use letters and digits.')
  expect(sent.at(-1)?.body).toEqual({ name: '☃' })
  // One step is open at a time, so asking about the laptop closes the tablet's name field.
  await button('Remove: Laptop').click()
  await expect.element(page.getByLabelText('Name of the device')).not.toBeInTheDocument()

  table['PATCH /devices/tablet'] = refusal(200, '')
  // The new name reaches the screen through this answer, as the list is read again after a rename.
  table['GET /devices'] = { items: [laptop, { ...tablet, name: 'Kitchen' }] }
  await button('Rename: Tablet').click()
  await page.getByLabelText('Name of the device').fill('Kitchen')
  await button('Save').click()
  // Focus returns to the button of the same row, whose label has changed with the name.
  await expect.element(button('Rename: Kitchen')).toHaveFocus()
})

test('removing a device asks first, and removing this one signs out here', async () => {
  const { sent } = await open({ 'DELETE /devices/tablet': undefined, 'DELETE /devices/laptop': undefined })
  await button('Remove: Tablet').click()
  // The key that opened the question must not answer it.
  await expect.element(button('Cancel')).toHaveFocus()
  await button('Cancel').click()
  await expect.element(button('Remove: Tablet')).toHaveFocus()
  await button('Remove: Tablet').click()
  await button('Remove').click()
  await expect.element(page.getByText('Tablet was removed')).toBeVisible()
  // The button that opened the question went away with its row, so the focus lands on the heading.
  await expect.element(page.getByRole('heading', { name: 'Devices' })).toHaveFocus()
  // One reading from opening the screen, one after the removal.
  await expect.poll(() => sent.filter(({ call }) => call === 'GET /devices')).toHaveLength(2)
  await button('Remove: Laptop').click()
  await expect.element(page.getByRole('alert')).toHaveTextContent('Remove this device? You will be signed out here.')
  const before = sent.length
  await button('Remove').click()
  await expect.poll(() => session.status).toBe('anonymous')
  // No reading of the list may follow, because the sign-in it would need has just ended.
  expect(sent.slice(before).map(({ call }) => call)).toEqual(['DELETE /devices/laptop'])
})

test('every sign-in but this one can be ended', async () => {
  const { table } = await open({ 'DELETE /me/sessions/there': refusal(429, 'rate_limited') })
  // Seen 85 s ago still reads as just now, while 91 s ago reads as 1 minute.
  await expect.element(page.getByText('Last seen just now, 10.0.0.2')).toBeVisible()
  await expect.element(page.getByText('Last seen 1 minute ago, 10.0.0.2')).toBeVisible()
  // Both sign-ins have new_device set, yet a single mark is expected.
  expect(page.getByText('new', { exact: true }).elements()).toHaveLength(1)
  expect(button('Sign out: Laptop').elements()).toEqual([])
  await button('Sign out: Phone').click()
  await expect.element(page.getByRole('alert')).toHaveTextContent('Try again in 30 s.')

  table['DELETE /me/sessions/there'] = () => {
    // Changed during the deletion, so a list read after it holds just the current sign-in and
    // nothing is left to end.
    table['GET /me/sessions'] = { items: [here] }
  }
  await button('Sign out: Phone').click()
  await expect.element(page.getByText('Phone was signed out')).toBeVisible()
  await expect.element(button('Sign out all other devices')).toBeDisabled()
})

test('many changes elsewhere are read at once', async () => {
  const sockets: WebSocket[] = []
  vi.stubGlobal(
    'WebSocket',
    class {
      readyState = 1
      constructor() {
        // Keeps the instance, so that the test can deliver messages through the handler set on it.
        sockets.push(this as unknown as WebSocket)
      }
      send() {}
      close() {}
    },
  )
  await open()
  hub.start(() => Promise.resolve())
  onTestFinished(() => {
    hub.stop()
    vi.useRealTimers()
  })
  const socket = await vi.waitUntil(() => sockets[0])
  // Replaces just the two functions that followDevices waits with; Date keeps running.
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] })
  // Spied on after opening, so the first readings do not count, and on the prototype, so that both
  // lists do.
  const load = vi.spyOn(Reading.prototype, 'load')
  for (let n = 0; n < 20; n++) {
    socket.onmessage?.(new MessageEvent('message', { data: '{"type":"devices.changed"}' }))
    // Runs the effects after every message. Otherwise Svelte would merge the 20 changes into one
    // run, and the shared timer would not be tested.
    flushSync()
  }
  // Spans five waits of 1000 ms, so a reading for each message or a repeated one would show in the
  // count.
  await vi.advanceTimersByTimeAsync(5000)
  // The devices and the sign-ins.
  expect(load).toHaveBeenCalledTimes(2)
})
