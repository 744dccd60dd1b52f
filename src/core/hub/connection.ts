import { DEFAULT_DEADLINE_MS } from '../plain/deadline.ts'
import type { HubMessage, HubStatus } from './messages.ts'

const PROTOCOL = 'orvan.v1'
const SESSION_ENDED = 4401
const IDLE = 4000
const RETRY_MS = 1000
const RETRY_MAX_MS = 30_000

type HubSocket = Pick<WebSocket, 'readyState' | 'onmessage' | 'onclose' | 'send' | 'close'>

export interface HubConnectionOptions {
  url: string
  /** May take its time, for instance to renew a token. */
  open(url: string, protocol: string): HubSocket | Promise<HubSocket>
  /** Every message, the greeting included. */
  onMessage(message: HubMessage): void
  /** The server has greeted this page. */
  onOpen(): void
  onStatus(status: HubStatus): void
  /** The server says that the sign-in has ended. */
  onSignedOut(): void
  random?(): number
  now?(): number
  setTimeout?(task: () => void, ms: number): ReturnType<typeof setTimeout>
  clearTimeout?(timer: ReturnType<typeof setTimeout> | undefined): void
}

/** Exponential backoff with jitter: spreads the pages of a restarted server over the upper half of a doubling limit. */
export function reconnectDelay(attempt: number, random: () => number): number {
  const cap = Math.min(RETRY_MAX_MS, RETRY_MS * 2 ** Math.min(attempt, 10))
  return Math.round(cap / 2 + (random() * cap) / 2)
}

const platform = {
  random: () => Math.random(),
  now: () => Date.now(),
  setTimeout: (task: () => void, ms: number) => setTimeout(task, ms),
  clearTimeout: (timer: ReturnType<typeof setTimeout> | undefined) => clearTimeout(timer),
}

/** WebSocket with heartbeat: one connection to the hub that greets, keeps alive and reconnects by itself. */
export class HubConnection {
  readonly #options: HubConnectionOptions & typeof platform
  #status: HubStatus = 'stopped'
  #socket: HubSocket | undefined
  /** Counts the openings, so that a socket that arrives too late is recognised. */
  #opening = 0
  #attempt = 0
  #retry: ReturnType<typeof setTimeout> | undefined
  /** Waits for the greeting, then for the next heartbeat. */
  #beat: ReturnType<typeof setTimeout> | undefined
  #heartbeatMs = 25_000
  #idleMs = 60_000
  #heard = 0
  #ids = 0

  constructor(options: HubConnectionOptions) {
    this.#options = { ...platform, ...options }
  }

  get status(): HubStatus {
    return this.#status
  }

  start(): void {
    if (this.#status === 'stopped') void this.#connect()
  }

  stop(): void {
    this.#drop(1000)
    this.#setStatus('stopped')
  }

  /** The network is back or somebody looks at the page again: waiting any longer makes no sense. */
  nudge(): void {
    if (this.#status !== 'waiting') return
    this.#clearTimers()
    this.#attempt = 0
    void this.#connect()
  }

  /** The sign-in has not ended after all. */
  resume(): void {
    if (this.#status === 'signedOut') this.#waitAndRetry()
  }

  /** False when the message could not go out; nothing is kept for later. */
  send(message: HubMessage): boolean {
    if (this.#status !== 'open' || this.#socket?.readyState !== 1) return false
    this.#socket.send(JSON.stringify(message))
    return true
  }

  nextId(prefix = 'm'): string {
    return `${prefix}-${++this.#ids}`
  }

  async #connect(): Promise<void> {
    const opening = ++this.#opening
    this.#setStatus('connecting')
    this.#beat = this.#options.setTimeout(() => {
      this.#drop()
      this.#waitAndRetry()
    }, DEFAULT_DEADLINE_MS)
    let socket: HubSocket
    try {
      socket = await this.#options.open(this.#options.url, PROTOCOL)
    } catch {
      if (opening === this.#opening) this.#waitAndRetry()
      return
    }
    if (opening !== this.#opening) return socket.close(1000)
    this.#socket = socket
    socket.onmessage = ({ data }) => this.#receive(data)
    socket.onclose = ({ code }) => {
      this.#socket = undefined
      if (code !== SESSION_ENDED) return this.#waitAndRetry()
      this.#clearTimers()
      this.#setStatus('signedOut')
      this.#options.onSignedOut()
    }
  }

  /** Lets go of the socket; whatever it still does reaches nobody. */
  #drop(code?: number, reason?: string): void {
    const socket = this.#socket
    this.#socket = undefined
    this.#opening++
    this.#clearTimers()
    if (!socket) return
    socket.onmessage = null
    socket.onclose = null
    socket.close(code, reason)
  }

  #waitAndRetry(): void {
    this.#clearTimers()
    this.#setStatus('waiting')
    const delay = reconnectDelay(this.#attempt++, this.#options.random)
    this.#retry = this.#options.setTimeout(() => void this.#connect(), delay)
  }

  #receive(data: unknown): void {
    this.#heard = this.#options.now()
    const message = parse(data)
    if (!message) return
    if (message.type === 'hello') {
      const { heartbeat_s, idle_timeout_s } = message.data ?? {}
      this.#heartbeatMs = 1000 * Math.max(1, Number(heartbeat_s) || 25)
      this.#idleMs = 1000 * Math.max(2, Number(idle_timeout_s) || 60)
      this.#attempt = 0
      this.#setStatus('open')
      this.#scheduleBeat()
      this.#options.onOpen()
    }
    this.#options.onMessage(message)
  }

  #scheduleBeat(): void {
    this.#options.clearTimeout(this.#beat)
    this.#beat = this.#options.setTimeout(() => {
      if (this.#options.now() - this.#heard > this.#idleMs) {
        this.#drop(IDLE, 'idle')
        return this.#waitAndRetry()
      }
      this.send({ type: 'ping', id: this.nextId('p') })
      this.#scheduleBeat()
    }, this.#heartbeatMs)
  }

  #clearTimers(): void {
    this.#options.clearTimeout(this.#retry)
    this.#options.clearTimeout(this.#beat)
  }

  #setStatus(status: HubStatus): void {
    if (status === this.#status) return
    this.#status = status
    this.#options.onStatus(status)
  }
}

function parse(data: unknown): HubMessage | undefined {
  if (typeof data !== 'string') return
  try {
    const message = JSON.parse(data)
    return typeof message?.type === 'string' ? message : undefined
  } catch {
    return
  }
}
