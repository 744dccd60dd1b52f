import { ApiError } from '#core/api/errors.ts'
import { Attempt } from '#core/ui/attempt.svelte.ts'
import { Reading } from '#core/ui/reading.svelte.ts'
import type { PushApi } from '../api.ts'
import { disable, enable, type PushPermission, permission, subscribed } from '../push-client.ts'
import type { ChannelChange, NotificationPrefs } from '../records.ts'
import { browserTimeZone, isKnownTimeZone, prefsChange } from './prefs.ts'

/** `on` and `off` both mean that the browser allows it. */
type PushState = Exclude<PushPermission, 'granted'> | 'on' | 'off'

/** After a 401 the session ends by itself, which says enough. */
const refused = (error: unknown) =>
  error instanceof ApiError && error.status === 401 ? undefined : { key: 'notifications.prefs.failed' }

const zoneOf = ({ timezone }: NotificationPrefs): string => timezone || browserTimeZone()

/** How notifications reach the account and this device, while the settings show it. */
export class Delivery {
  readonly prefs = new Reading(() => this.#read())
  readonly attempt = new Attempt(refused)

  push = $state(pushState(false))
  /** The text of the field. */
  zone = $state('')
  zoneStatus = $state<'saved' | 'invalid'>()

  #api: PushApi

  constructor(api: PushApi) {
    this.#api = api
    void this.prefs.load()
    void this.#checkDevice()
  }

  change(kind: string, change: ChannelChange): Promise<boolean> {
    return this.attempt.run(async () => {
      if (!this.prefs.value) return
      const prefs = await this.#api.savePrefs(prefsChange(this.prefs.value, kind, change))
      this.prefs.set(prefs)
      if (prefs.timezone) this.zone = prefs.timezone
    })
  }

  async saveZone(): Promise<void> {
    this.zoneStatus = undefined
    const timezone = this.zone.trim()
    if (!isKnownTimeZone(timezone)) this.zoneStatus = 'invalid'
    else if (await this.attempt.run(async () => this.prefs.set(await this.#api.savePrefs({ timezone })))) {
      this.zoneStatus = 'saved'
    }
  }

  turnOn(): Promise<boolean> {
    return this.attempt.run(async () => {
      // A failure leaves the button, so that it can be pressed again.
      const answer = await enable(this.#api)
      await this.#checkDevice(answer)
      await this.prefs.load()
    })
  }

  turnOff(): Promise<boolean> {
    return this.attempt.run(async () => {
      try {
        await disable(this.#api, { stayOff: true })
      } finally {
        // The browser's side is off even when the server could not be told.
        await this.#checkDevice()
      }
      await this.prefs.load()
    })
  }

  /** The browser's own settings may have changed meanwhile. A change that runs here looks for itself. */
  async lookAgain(): Promise<void> {
    if (!this.attempt.busy) await this.#checkDevice()
  }

  async #read(): Promise<NotificationPrefs> {
    const prefs = await this.#api.prefs()
    const known = this.prefs.value
    // What is being typed stays.
    if (!known || this.zone === zoneOf(known)) this.zone = zoneOf(prefs)
    return prefs
  }

  async #checkDevice(allowed = permission()): Promise<void> {
    this.push = pushState(await subscribed().catch(() => false), allowed)
  }
}

function pushState(isSubscribed: boolean, allowed = permission()): PushState {
  if (allowed !== 'granted') return allowed
  return isSubscribed ? 'on' : 'off'
}
