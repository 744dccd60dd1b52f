import { workerAddress } from '#core/app/server.ts'
import { fromBase64url, toBase64url } from '#core/plain/base64url.ts'
import { withDeadline } from '#core/plain/deadline.ts'
import { local } from '#core/plain/storage.ts'
import type { PushApi } from './api.ts'
import type { PushSubscriptionBody } from './records.ts'

export type PushPermission = NotificationPermission | 'unsupported'

/** The permission outlasts "Turn off", so without this mark the next start would subscribe again. */
const OFF_KEY = 'orvan.push.off'

/** A first installation downloads the whole application. */
const INSTALL_MS = 60_000

const supported = (): boolean =>
  'serviceWorker' in navigator && 'PushManager' in globalThis && 'Notification' in globalThis

export const permission = (): PushPermission => (supported() ? Notification.permission : 'unsupported')

const findRegistration = async () =>
  supported() ? navigator.serviceWorker.getRegistration(workerAddress()) : undefined

export const subscribed = async (): Promise<boolean> =>
  !!(await (await findRegistration())?.pushManager.getSubscription())

function subscriptionBody(subscription: PushSubscription): PushSubscriptionBody {
  const { endpoint, keys, expirationTime } = subscription.toJSON()
  const expiration_time = expirationTime ?? subscription.expirationTime
  return {
    endpoint: endpoint ?? subscription.endpoint,
    keys: { p256dh: keys?.p256dh ?? '', auth: keys?.auth ?? '' },
    ...(typeof expiration_time === 'number' && { expiration_time }),
  }
}

/** A subscription for the server's present key; one that does not tell its key is trusted. */
async function ensureSubscription({ pushManager }: ServiceWorkerRegistration, api: PushApi): Promise<PushSubscription> {
  const present = await pushManager.getSubscription()
  const presentKey = present?.options?.applicationServerKey
  if (present && !presentKey) return present
  const keyBytes = fromBase64url((await api.key()).public_key)
  if (presentKey && toBase64url(presentKey) === toBase64url(keyBytes)) return present
  await present?.unsubscribe()
  return pushManager.subscribe({ userVisibleOnly: true, applicationServerKey: keyBytes })
}

/** Answers false when push was turned off while the key was on its way. */
async function save(registration: ServiceWorkerRegistration, api: PushApi): Promise<boolean> {
  const subscription = await ensureSubscription(registration, api)
  if (local.get(OFF_KEY)) {
    await subscription.unsubscribe()
    return false
  }
  await api.saveSubscription(subscriptionBody(subscription))
  return true
}

/** Not `serviceWorker.ready`: that never settles when the installation fails, and remembers an unregistered worker. */
function activated(registration: ServiceWorkerRegistration): Promise<void> {
  return new Promise((resolve, reject) => {
    const worker = registration.installing ?? registration.waiting
    const look = () => {
      if (registration.active) resolve()
      else if (!worker || worker.state === 'redundant') reject(new Error('the background worker was not installed'))
    }
    worker?.addEventListener('statechange', look)
    look()
  })
}

/** Call it directly in a press: browsers ask for the permission only then. A refusal is an answer, not a failure. */
export async function enable(api: PushApi): Promise<PushPermission> {
  if (!supported()) return 'unsupported'
  const answer = await Notification.requestPermission()
  if (answer !== 'granted') return answer
  local.set(OFF_KEY, null)
  const registration = await navigator.serviceWorker.register(workerAddress())
  await withDeadline(() => activated(registration), INSTALL_MS)
  await save(registration, api)
  dispatchEvent(new Event('orvan:push-enabled'))
  return answer
}

/**
 * Cleans up the browser whatever the server answers, and fails afterwards. With `stayOff` the device remembers the
 * choice, and the worker stays, since the start without a network needs it too.
 */
export async function disable(api: PushApi, { stayOff = false } = {}): Promise<void> {
  if (stayOff) local.set(OFF_KEY, '1')
  const registration = await findRegistration()
  if (!registration) return
  let unsubscribed = false
  try {
    const subscription = await registration.pushManager.getSubscription()
    try {
      if (subscription) await api.dropSubscription(subscription.endpoint)
    } finally {
      unsubscribed = (await subscription?.unsubscribe()) ?? true
    }
  } finally {
    // A subscription that will not go by itself goes with its worker.
    if (!stayOff || !unsubscribed) await registration.unregister()
  }
}

/** Brings the subscription in line with the server's key; answers whether this device has one. */
export async function resync(api: PushApi): Promise<boolean> {
  if (permission() !== 'granted' || local.get(OFF_KEY)) return false
  const registration = await findRegistration()
  return registration ? save(registration, api) : false
}
