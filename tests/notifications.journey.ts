/*
 * Journeys through the list of notifications and through push. The first lets one person recommend
 * a film to another and follows the unread count on the bell down to zero. The second replaces the
 * browser's push service with one kept in `localStorage`, and compares what the page shows with
 * the subscriptions that the server holds. The replacement has to be in place before the page is
 * opened.
 */
import type { Page } from 'playwright-core'
import { expect } from 'vitest'
import { it } from './app.ts'
import { focusIsOn, press } from './remote.ts'

const OLGA = 'olga@orvan.test'

const bell = (page: Page, unread: number) =>
  page.getByRole('link', { name: unread ? `Notifications, ${unread} unread` : 'Notifications', exact: true })

/** No push service can be reached from a test, so the subscription is kept in the page's storage. */
function pretendPushService() {
  // This function runs inside the page as source text, so it can use nothing from this module. It
  // runs again at each load, and reads the storage afresh so that a subscription outlives a
  // reload.
  const subscription = () => {
    const stored = localStorage.getItem('subscription')
    if (!stored) return null
    const { endpoint, key } = JSON.parse(stored)
    // JSON cannot hold bytes, so the key is stored as a list of numbers and turned back into a
    // buffer here, as the page compares it with the server's.
    return {
      endpoint,
      options: { applicationServerKey: new Uint8Array(key).buffer },
      toJSON: () => ({ endpoint, keys: { p256dh: 'public', auth: 'secret' } }),
      async unsubscribe() {
        localStorage.removeItem('subscription')
        return true
      },
    }
  }
  Object.assign(PushManager.prototype, {
    getSubscription: async () => subscription(),
    async subscribe({ applicationServerKey }: { applicationServerKey: Uint8Array }) {
      // A new endpoint each time, so that a renewed subscription can be told from the one it
      // replaces.
      const endpoint = `https://push.test/${crypto.randomUUID()}`
      localStorage.setItem('subscription', JSON.stringify({ endpoint, key: [...applicationServerKey] }))
      return subscription()
    },
  })
}

it('the bell counts a recommendation and a new device, and the remote works through the list', async ({ visit }) => {
  const friend = await visit({ as: 'anna@orvan.test' })
  const get = async (path: string) => (await friend.request.get(`api/v1/${path}`)).json()
  const { profiles } = await get('me/recommend/recipients')
  const to = [profiles.find(({ name }: { name: string }) => name === 'Ольга').profile_id]
  const { items } = await get('me/notifications')
  // Borrows a film from a recommendation that Anna has received herself, so no title has to be
  // fixed here.
  const { item_id, title } = items.find(({ kind }: { kind: string }) => kind === 'recommendation.received').payload
  await visit({ as: OLGA, newcomer: true })
  const page = await visit({ as: OLGA, device: 'tv', newcomer: true })
  // The tags in the note must appear as plain characters, which the text awaited below shows.
  await friend.request.post('api/v1/recommend', { data: { item_id, to, note: '<b>Yes</b>' } })

  await page.goto('home')
  await page.getByText('Find recommendations, new episodes, and request replies here.').waitFor()
  // Two unread: the recommendation and one new device.
  await bell(page, 2).click()
  await page.getByText(`Anna recommends ${title}. “<b>Yes</b>”`).waitFor()
  // Opening the list is what dismisses the tip, and the server remembers it for the profile.
  await expect
    .poll(async () => (await page.request.get('api/v1/me/hints')).json())
    .toMatchObject({ dismissed: ['bell'] })

  await page.getByRole('listitem').filter({ hasText: 'New device' }).getByRole('button', { name: 'Dismiss' }).focus()
  await press(page, 'Enter')
  await bell(page, 1).waitFor()
  // The pressed button went away with its entry, so the focus has to move to the entry that is
  // left.
  await focusIsOn(page.getByRole('link', { name: 'Open' }))
  await press(page, 'Enter')
  await page.waitForURL(new RegExp(`/film/${item_id}`))
  // Following the recommendation also marks it as read, and the bell loses its number.
  await bell(page, 0).waitFor()
})

it('push follows the key of the server, stays off once turned off, and ends with the sign-in', async ({
  house,
  visit,
}) => {
  const page = await visit({ as: 'daniel@orvan.test' })
  const subscriptions = () => house.control.pushSubscriptions('daniel@orvan.test').length
  const turn = (way: string) => page.getByRole('button', { name: `Turn ${way} for this device` })
  let saves = 0
  // Counts each answered save, including the one that the sync makes by itself.
  page.on('response', (answer) => answer.url().endsWith('/me/push/subscription') && saves++)
  await page.addInitScript(pretendPushService)
  await page.goto('settings?section=notifications')
  await focusIsOn(page.getByRole('heading', { name: 'Notifications', exact: true }))
  await turn('on').waitFor()
  // Granted beforehand, as nobody could answer the browser's question during a test.
  await page.context().grantPermissions(['notifications'])
  await turn('on').click()
  await page.getByText('1 device receives push notifications for this profile.').waitFor()
  // The sync starts with the new permission, and saves once more.
  await expect.poll(() => saves).toBe(2)

  // The subscription made with the old key is now useless. The message below is the one a service
  // worker would post, and afterwards the server should hold one subscription, not the old beside
  // the new.
  house.control.renewPushKey()
  await page.evaluate(() =>
    navigator.serviceWorker.dispatchEvent(new MessageEvent('message', { data: 'orvan:push-resync' })),
  )
  await expect.poll(subscriptions).toBe(1)

  await turn('off').click()
  await page.getByText('No devices receive push notifications for this profile.').waitFor()
  // Turning push off ends the subscription only; the service worker stays registered.
  expect(await page.evaluate(async () => !!(await navigator.serviceWorker.getRegistration()))).toBe(true)
  // The permission is still granted after the reload, so a sync that looked at nothing else would
  // subscribe again.
  await page.reload()
  await page.getByText('No devices receive push notifications for this profile.').waitFor()
  await turn('on').click()
  await turn('off').waitFor()
  expect(subscriptions()).toBe(1)

  await page.getByRole('button', { name: 'Sign out' }).click()
  await page.waitForURL(/signin/)
  // The sign-out has to clear both sides, the server's record and the browser's own subscription.
  expect(subscriptions()).toBe(0)
  expect(await page.evaluate(() => localStorage.getItem('subscription'))).toBeNull()
})
