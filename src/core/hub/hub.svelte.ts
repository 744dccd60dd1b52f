import { connectivity } from '../app/connectivity.svelte.ts'
import { API_PREFIX, serverBase } from '../app/server.ts'
import { session } from '../app/session.svelte.ts'
import { viewer } from '../app/viewer.svelte.ts'
import { keepAsking } from '../plain/keep-asking.ts'
import { startWithAsyncStop } from '../plain/start-with-async-stop.ts'
import { shellKind, shellLink } from '../platform/native-shell.ts'
import { device } from '../tv/device.ts'
import { HubConnection } from './connection.ts'
import type { DevicePresence, HubMessage, HubStatus } from './messages.ts'

export type { DevicePresence, HubMessage, HubStatus, NowPlayingInfo } from './messages.ts'

type Listener = (message: HubMessage) => void

const hubAddress = () => `${serverBase().replace(/^http/, 'ws')}${API_PREFIX}/ws`

/** The page's one live connection to the server, and who else of the account is online. */
class Hub {
  #status = $state<HubStatus>('stopped')
  #presence = $state.raw<ReadonlyMap<string, DevicePresence>>(new Map())
  #heardAt = $state.raw<ReadonlyMap<string, number>>(new Map())
  #changes = $state(0)

  #connection: HubConnection | undefined
  #listeners: Listener[] = []
  #undo: (() => void)[] = []
  /** Reconnects that failed since the connection was last open; nothing before it ever was. */
  #failures: number | undefined

  get status(): HubStatus {
    return this.#status
  }
  /** The account's devices that are online, by id. */
  get presence(): ReadonlyMap<string, DevicePresence> {
    return this.#presence
  }
  /** When each of them was last heard of, in the time of `performance.now()`. */
  get heardAt(): ReadonlyMap<string, number> {
    return this.#heardAt
  }
  /** Grows whenever the account's list of devices may have changed. */
  get changes(): number {
    return this.#changes
  }

  /** `reportCapabilities` tells the server what this device can play; it runs until it succeeds once. */
  start(reportCapabilities: () => Promise<unknown>): void {
    if (this.#connection) return
    const { signIn } = viewer
    let reported = false
    const connection = new HubConnection({
      url: hubAddress(),
      open: async (url, protocol) => new WebSocket(url, [protocol, ...(await shellLink.protocols())]),
      onMessage: (message) => this.#dispatch(message),
      async onOpen() {
        if (reported) return
        reported = true
        try {
          await reportCapabilities()
        } catch {
          reported = false
        }
      },
      onStatus: (status) => this.#follow(status),
      onSignedOut: () => {
        if (viewer.signIn !== signIn) return
        if (shellKind) this.#undo.push(this.#renew(connection))
        else session.expired()
      },
    })
    this.#connection = connection
    this.#failures = undefined

    const nudge = () => {
      if (document.visibilityState !== 'hidden') connection.nudge()
    }
    document.addEventListener('visibilitychange', nudge)
    this.#undo = [connectivity.onRecovery(nudge), () => document.removeEventListener('visibilitychange', nudge)]
    connection.start()
    if (device.car) {
      this.#undo.push(startWithAsyncStop(async () => (await import('../tv/car-service.ts')).startCar(this)))
    }
  }

  /** An app's token may only be too old: asking for the account renews it, or ends the sign-in. */
  #renew(connection: HubConnection): () => void {
    return keepAsking(async () => {
      const isKnown = await session.refresh()
      if (isKnown && this.#connection === connection) connection.resume()
      return isKnown
    })
  }

  stop(): void {
    for (const undo of this.#undo.splice(0)) undo()
    this.#connection?.stop()
    this.#connection = undefined
  }

  /** False when the hub is not open; nothing is kept for later. */
  send(message: HubMessage): boolean {
    return this.#connection?.send(message) ?? false
  }

  /** Hears every message once the hub itself has taken note of it; answers the removal. */
  listen(callback: Listener): () => void {
    const listener: Listener = (message) => callback(message)
    this.#listeners = [...this.#listeners, listener]
    return () => {
      this.#listeners = this.#listeners.filter((each) => each !== listener)
    }
  }

  /** Called whenever a connection is made, also after an outage: what was missed has to be read again. */
  onHello(callback: () => void): () => void {
    return this.listen(({ type }) => {
      if (type === 'hello') callback()
    })
  }

  #follow(status: HubStatus): void {
    this.#status = status
    document.documentElement.dataset.hub = status
    if (status === 'open') this.#failures = 0
    else if (this.#presence.size > 0) this.#setPresence([])
    if (status !== 'waiting' || this.#failures === undefined) return
    // The first is the loss itself: a server that only restarts its hub is not lost.
    if (++this.#failures > 1) void connectivity.confirmLoss(connectivity.recovered)
  }

  #dispatch(message: HubMessage): void {
    this.#note(message)
    for (const listener of this.#listeners) {
      try {
        listener(message)
      } catch (error) {
        console.error('hub', error)
      }
    }
  }

  #note({ type, data = {} }: HubMessage): void {
    if (type === 'devices.snapshot') {
      this.#setPresence(Array.isArray(data.items) ? data.items : [])
      this.#changes++
    } else if (type === 'device.presence') {
      this.#hear(data as unknown as DevicePresence)
    } else if (type === 'devices.changed') {
      this.#changes++
    }
  }

  #setPresence(devices: DevicePresence[]): void {
    const now = performance.now()
    this.#presence = new Map(devices.map((each) => [each.device_id, each]))
    this.#heardAt = new Map(devices.map((each) => [each.device_id, now]))
  }

  #hear(heard: DevicePresence): void {
    const id = heard.device_id
    const presence = new Map(this.#presence)
    const heardAt = new Map(this.#heardAt)
    if (heard.online) {
      if (!presence.has(id)) this.#changes++
      presence.set(id, heard)
      heardAt.set(id, performance.now())
    } else {
      presence.delete(id)
      heardAt.delete(id)
    }
    this.#presence = presence
    this.#heardAt = heardAt
  }
}

export const hub = new Hub()
