/*
 * Tests turning push on, off and back in line with the server, first through the functions of the
 * push client and then through the rendered settings. pretendBrowser() replaces the permission and
 * the service worker registration, and answerApi plays the server. The fake is made anew before
 * each test and kept in a shared variable; its spies read the fields when they are called, so a
 * test can change the permission or the worker halfway through.
 */
import { beforeAll, beforeEach, describe, expect, it, vi } from 'vitest'
import { render } from 'vitest-browser-svelte'
import { i18n } from '#core/i18n/i18n.svelte.ts'
import { fromBase64url } from '#core/plain/base64url.ts'
import { answerApi, refusal } from '#core/testing/api.ts'
import { watchAs } from '#core/testing/viewer.ts'
import { createPushApi } from './api.ts'
import NotificationsGroup from './NotificationsGroup.svelte'
import { disable, enable, resync, subscribed } from './push-client.ts'
import { startPushSync } from './push-sync.ts'
import type { NotificationPrefs } from './records.ts'
import { browserTimeZone } from './settings/prefs.ts'

const KEY = 'GET /me/push/key'
const SAVE = 'PUT /me/push/subscription'
const DROP = 'DELETE /me/push/subscription?endpoint=device-1'
const PREFS = 'GET /me/notifications/prefs'
const CHANGE = 'PUT /me/notifications/prefs'

/** The browser's side; a real one would need a push service. */
function pretendBrowser() {
  // Counts up with each subscription and never back, so the endpoint shows whether one was kept
  // (device-1) or made again (device-2).
  let made = 0
  let subscription: object | null = null
  const browser = {
    permission: 'granted' as NotificationPermission,
    registered: true,
    stubborn: false,
    registration: {
      active: {} as object | null,
      installing: Object.assign(new EventTarget(), { state: 'installing' }),
      // The subscription goes with its worker, which is what disable relies on when unsubscribing
      // fails.
      async unregister() {
        browser.registered = false
        subscription = null
      },
      pushManager: {
        getSubscription: async () => subscription,
        // The options are kept on the subscription because ensureSubscription later reads the key
        // from them to compare it with the server's.
        async subscribe(options: { applicationServerKey: Uint8Array | null }) {
          const endpoint = `device-${++made}`
          subscription = {
            endpoint,
            options,
            // Without p256dh and an expiration time, subscriptionBody has to fill in an empty
            // string for the one and leave out the other.
            toJSON: () => ({ endpoint, keys: { auth: 'secret' } }),
            async unsubscribe() {
              // Thrown before the subscription is cleared, so it is still there until the worker
              // is unregistered.
              if (browser.stubborn) throw new Error('no push service')
              subscription = null
              return true
            },
          }
          return subscription
        },
      },
    },
  }
  // The fake has only the members that the push client touches, hence the cast by way of unknown.
  const registration = browser.registration as unknown as ServiceWorkerRegistration
  vi.spyOn(Notification, 'permission', 'get').mockImplementation(() => browser.permission)
  vi.spyOn(Notification, 'requestPermission').mockImplementation(async () => browser.permission)
  vi.spyOn(navigator.serviceWorker, 'getRegistration').mockImplementation(async () =>
    browser.registered ? registration : undefined,
  )
  vi.spyOn(navigator.serviceWorker, 'register').mockImplementation(async () => {
    browser.registered = true
    return registration
  })
  return browser
}

let browser: ReturnType<typeof pretendBrowser>
const api = createPushApi()
const server = { [KEY]: { public_key: 'AQID' }, [SAVE]: undefined, [DROP]: undefined }
/**
 * Subscribes past the client, as if the device had done so earlier. With null the subscription
 * does not tell its key.
 */
const subscribeWith = (key: string | null) =>
  browser.registration.pushManager.subscribe({ applicationServerKey: key ? fromBase64url(key) : null })

beforeAll(() => i18n.ready())
beforeEach(() => {
  // The mark outlives a test in localStorage, and resync would answer false in the next one.
  localStorage.removeItem('orvan.push.off')
  browser = pretendBrowser()
})

describe('the subscription', () => {
  // An equal key keeps device-1. A different one ends it and makes device-2. Without a readable
  // key the subscription is returned before the server's key is asked for, so only the saving is
  // sent.
  it.each([
    ['the present key is kept', 'AQID', [KEY, SAVE], 'device-1'],
    ['another key is made anew', 'AQIE', [KEY, SAVE], 'device-2'],
    ['a key that cannot be read is kept unasked', null, [SAVE], 'device-1'],
  ])('with %s', async (_, key, calls, endpoint) => {
    const sent = answerApi(server)
    await subscribeWith(key)
    expect(await resync(api)).toBe(true)
    expect(sent.map(({ call }) => call)).toEqual(calls)
    expect(sent.at(-1)?.body).toEqual({ endpoint, keys: { p256dh: '', auth: 'secret' } })
  })

  it('is renewed when the worker asks for it, until the sync is stopped', () => {
    answerApi(server)
    const post = (data: unknown) => navigator.serviceWorker.dispatchEvent(new MessageEvent('message', { data }))
    // Without a registration, resync ends right after looking for one, and no request is sent.
    browser.registered = false
    const stop = startPushSync(api)
    post('something else')
    post('orvan:push-resync')
    stop()
    post('orvan:push-resync')
    // One look at the start and one for the resync message; the other message and the one after
    // stop() add none. resync gets this far before its first await, so the calls can be counted at
    // once.
    expect(navigator.serviceWorker.getRegistration).toHaveBeenCalledTimes(2)
  })

  it('stays off once turned off, and leaves the worker to the offline start', async () => {
    answerApi(server)
    await enable(api)
    await disable(api, { stayOff: true })
    // The permission is still granted here, so it is the stored mark alone that makes resync
    // answer false. enable() removes that mark again.
    expect([await resync(api), await subscribed(), browser.registered]).toEqual([false, false, true])
    await enable(api)
    expect(await resync(api)).toBe(true)
  })

  it('is not brought back by a sync that was on its way', async () => {
    // Turning off happens while the key is being asked for. device-1 is dropped, then the sync
    // goes on and makes device-2, but save() finds the mark, ends that one too and sends nothing
    // to the server.
    const sent = answerApi({ ...server, [KEY]: () => disable(api, { stayOff: true }).then(() => server[KEY]) })
    await subscribeWith('AQIE')
    expect([await resync(api), await subscribed()]).toEqual([false, false])
    expect(sent.map(({ call }) => call)).toEqual([KEY, DROP])
  })

  it('goes with its worker when the browser will not end it', async () => {
    answerApi(server)
    await enable(api)
    browser.stubborn = true
    // The server is told first, then unsubscribe throws. As nothing was unsubscribed, the worker
    // is unregistered in spite of stayOff, and the error still reaches the caller.
    await expect(disable(api, { stayOff: true })).rejects.toThrow('no push service')
    expect(await subscribed()).toBe(false)
  })

  it('is not made when the permission is refused or the worker cannot be installed', async () => {
    const sent = answerApi(server)
    browser.permission = 'denied'
    expect(await enable(api)).toBe('denied')

    browser.permission = 'granted'
    // With no active worker, activated() cannot resolve at its first look and has to wait for a
    // change of state.
    browser.registration.active = null
    const { installing } = browser.registration
    const listening = vi.spyOn(installing, 'addEventListener')
    const enabling = enable(api)
    // Waits until activated() is listening, so that the failure reaches it as an event and is not
    // already found by its first look.
    await vi.waitUntil(() => listening.mock.calls.length)
    installing.state = 'redundant'
    installing.dispatchEvent(new Event('statechange'))
    await expect(enabling).rejects.toThrow('not installed')
    expect(sent).toEqual([])
  })
})

describe('the settings', () => {
  beforeEach(() => watchAs())

  const row = { push: true, email: 'off', digestible: true, admin_only: false } as const
  const prefs: NotificationPrefs = {
    kinds: [
      { ...row, kind: 'request.approved' },
      { ...row, kind: 'signin.new_country', in_app: true, email: 'digest' },
    ],
    email_available: true,
    timezone: '',
    push_devices: 1,
  }

  it('leave a child this device, and nothing that belongs to the account', async () => {
    answerApi({ [PREFS]: prefs })
    watchAs({}, { kids: true })
    const screen = await render(NotificationsGroup)
    await expect.element(screen.getByText('1 device receives push')).toBeVisible()
    await expect.element(screen.getByRole('button', { name: 'Turn on for this device' })).toBeVisible()
    // The button for this device is the only control left: no switches, and no field for the time
    // zone.
    expect(screen.container.querySelectorAll('button, input')).toHaveLength(1)
  })

  it('say that push is off even when the server could not be told', async () => {
    answerApi({ [PREFS]: prefs, [DROP]: refusal(500, 'internal') })
    // Has to come before rendering, so that the settings find a subscription and offer to turn it
    // off.
    await subscribeWith('AQID')
    const screen = await render(NotificationsGroup)
    await screen.getByRole('button', { name: 'Turn off for this device' }).click()
    // disable() unsubscribes the browser even when the server refuses, and fails only afterwards.
    // So the message of a failure and the button to turn on again appear together.
    await expect.element(screen.getByText('Could not save the change. Try again.')).toBeVisible()
    await expect.element(screen.getByRole('button', { name: 'Turn on for this device' })).toHaveFocus()
  })

  it('keep the focus when a refused permission takes the button away, and call that no failure', async () => {
    answerApi({ [PREFS]: prefs })
    const screen = await render(NotificationsGroup)
    const turnOn = screen.getByRole('button', { name: 'Turn on for this device' })
    await expect.element(screen.getByRole('textbox')).toBeVisible()
    // Changed only once the button is there, so the refusal comes as the answer to the press.
    // enable() returns 'denied' without throwing, which is why no alert is expected.
    browser.permission = 'denied'
    await turnOn.click()
    await expect.element(screen.getByText('Notifications are blocked for this site.', { exact: false })).toHaveFocus()
    expect(screen.getByRole('alert').query()).toBeNull()
  })

  it('follow what is allowed in the browser meanwhile, in another window or beside the address', async () => {
    answerApi({ [PREFS]: prefs })
    browser.permission = 'denied'
    const screen = await render(NotificationsGroup)
    const blocked = screen.getByText('Notifications are blocked for this site.', { exact: false })
    await expect.element(blocked).toBeVisible()
    browser.permission = 'granted'
    // Changing the fake's permission sends no event, so the settings learn of it only by this one,
    // and further down by the focus coming back.
    document.dispatchEvent(new Event('visibilitychange'))
    await expect.element(screen.getByRole('button', { name: 'Turn on for this device' })).toBeVisible()
    browser.permission = 'denied'
    dispatchEvent(new FocusEvent('focus'))
    await expect.element(blocked).toBeVisible()
  })

  it('send only what changed, and the zone with the first digest', async () => {
    // The answer has a time zone but still says 'off' for request.approved. The same press
    // therefore sends the digest a second time, now without the zone.
    const sent = answerApi({ [PREFS]: prefs, [CHANGE]: { ...prefs, timezone: 'Asia/Tokyo' } })
    const screen = await render(NotificationsGroup)
    await screen.getByRole('button', { name: 'Daily digest' }).click()
    await expect.element(screen.getByRole('textbox')).toHaveValue('Asia/Tokyo')
    await screen.getByRole('button', { name: 'Daily digest' }).click()
    await screen.getByRole('switch', { name: 'E-mail' }).click()
    await expect
      .poll(() => sent.slice(1).map(({ body }) => body))
      .toEqual([
        { kinds: [{ kind: 'request.approved', email: 'digest' }], timezone: browserTimeZone() },
        { kinds: [{ kind: 'request.approved', email: 'digest' }] },
        { kinds: [{ kind: 'signin.new_country', email: 'off' }] },
      ])
  })

  it('call a zone saved only when it is', async () => {
    // Used up one by one: the first saving fails and the second succeeds.
    const answers = [refusal(500, 'internal'), prefs]
    const sent = answerApi({ [PREFS]: prefs, [CHANGE]: () => answers.shift() })
    const screen = await render(NotificationsGroup)
    const save = screen.getByRole('button', { name: 'Save time zone' })
    // Refused without asking the server, so the failure in the queue is still there for the next
    // zone.
    await screen.getByRole('textbox').fill('Mars/Olympus')
    await save.click()
    await expect.element(screen.getByText('This is not a known time zone.')).toBeVisible()
    await screen.getByRole('textbox').fill(' Europe/Berlin ')
    await save.click()
    await expect.element(screen.getByText('Could not save the change. Try again.')).toBeVisible()
    expect(screen.getByText('Time zone saved.').query()).toBeNull()
    await save.click()
    await expect.element(screen.getByText('Time zone saved.')).toBeVisible()
    await screen.getByRole('textbox').fill('Asia/Tokyo')
    await expect.element(screen.getByText('Time zone saved.')).not.toBeInTheDocument()
    // Requests without a body drop out, which leaves the two savings. Both carry the zone without
    // the spaces typed around it.
    expect(sent.flatMap(({ body }) => body ?? [])).toEqual(Array(2).fill({ timezone: 'Europe/Berlin' }))
  })
})
