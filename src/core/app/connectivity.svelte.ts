import { withDeadline } from '../plain/deadline.ts'
import { isProxyRefusal } from '../plain/foreign-answer.ts'
import { Listeners } from '../plain/listeners.ts'
import { API_PREFIX, CLIENT, isForeignResponse, serverBase } from './server.ts'

const CHECK_DEADLINE_MS = 5000
const RECHECK_MIN_MS = 2000
const RECHECK_MAX_MS = 15_000
const PATIENCE_MS = 2000

/** Whether the server itself answers, with whatever status. */
async function serverAnswers(): Promise<boolean> {
  try {
    const answer = await withDeadline(
      (signal) =>
        fetch(`${serverBase()}${API_PREFIX}/meta`, {
          headers: { 'X-Orvan-Client': CLIENT },
          redirect: 'manual',
          cache: 'no-store',
          signal,
        }),
      CHECK_DEADLINE_MS,
    )
    return !isForeignResponse(answer) && !isProxyRefusal(answer)
  } catch {
    return false
  }
}

/** The one judge of whether the device is offline or the server is lost. */
class Connectivity {
  #offline = $state(!navigator.onLine)
  #alone = false
  #unreachable = $state(false)
  #recovered = $state(0)
  #check: Promise<void> | undefined
  #recheck: ReturnType<typeof setTimeout> | undefined
  #recoveries = new Listeners()
  #losses = new Listeners()
  #cutOff = false
  #patience: ReturnType<typeof setTimeout> | undefined
  #cutOffs = new Listeners()

  constructor() {
    if (this.#offline) this.#setOffline()
    addEventListener('offline', () => this.#setOffline())
    addEventListener('online', () => {
      if (!this.#offline || this.#alone) return
      this.#offline = false
      this.#cutOff = false
      clearTimeout(this.#patience)
      this.#recover()
    })
  }

  /** The device reports no network. */
  get offline(): boolean {
    return this.#offline
  }
  /** There is a network, but the server was confirmed lost. */
  get unreachable(): boolean {
    return this.#unreachable
  }
  get online(): boolean {
    return !this.#offline && !this.#unreachable
  }
  /** Counts the recoveries; read before a request and handed to `confirmLoss` when it fails. */
  get recovered(): number {
    return this.#recovered
  }

  /** A shell without a server is offline for the page's life, whatever its network does. */
  stayOffline(): void {
    this.#alone = true
    this.#setOffline()
  }

  onRecovery(fn: () => void): () => void {
    return this.#recoveries.add(fn)
  }
  onUnreachable(fn: () => void): () => void {
    return this.#losses.add(fn)
  }

  /** Called when the network has been away for longer than a moment, and at once if it has. */
  onCutOff(fn: () => void): () => void {
    if (this.#cutOff) fn()
    return this.#cutOffs.add(fn)
  }

  /** Checks the server after a request got no answer; settles when its state is known. */
  confirmLoss(epoch: number): Promise<void> {
    if (epoch !== this.#recovered || this.#offline) return Promise.resolve()
    this.#check ??= this.#verify().finally(() => {
      this.#check = undefined
    })
    return this.#check
  }

  /** Told of lazily loaded pieces that failed or took too long: often the first sign of a lost server. */
  reportTimeout(error: unknown): void {
    console.error('loading', error)
    void this.confirmLoss(this.#recovered)
  }

  async #verify(): Promise<void> {
    const answers = await serverAnswers()
    if (this.#offline) return
    if (answers) {
      if (this.#unreachable) this.#recover()
    } else if (!this.#unreachable) {
      this.#unreachable = true
      this.#losses.call()
      this.#watch(RECHECK_MIN_MS)
    }
  }

  /** A lost server is asked again until it answers. */
  #watch(delay: number): void {
    clearTimeout(this.#recheck)
    this.#recheck = setTimeout(async () => {
      await this.confirmLoss(this.#recovered)
      if (this.#unreachable) this.#watch(Math.min(delay * 1.5, RECHECK_MAX_MS))
    }, delay)
  }

  #setOffline(): void {
    this.#offline = true
    this.#setReachable()
    clearTimeout(this.#patience)
    this.#patience = setTimeout(() => {
      this.#cutOff = true
      this.#cutOffs.call()
    }, PATIENCE_MS)
  }

  #setReachable(): void {
    this.#unreachable = false
    clearTimeout(this.#recheck)
  }

  #recover(): void {
    this.#setReachable()
    this.#recovered++
    this.#recoveries.call()
  }
}

export const connectivity = new Connectivity()
