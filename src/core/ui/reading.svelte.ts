import { createSubscriber } from 'svelte/reactivity'
import { ApiError, hasNoAnswer, isLost, isOutdating } from '../api/errors.ts'
import { heldUp } from '../api/held-up.ts'
import { connectivity } from '../app/connectivity.svelte.ts'
import { lookAgain } from '../app/tabs.ts'
import { keepFocus } from '../tv/focus.ts'

const onShow = new Set<Reading<unknown>>()

/** What is on show may no longer be so, and could not be read again yet. */
let isDoubted = false

/** Every failure that is on show, for when what stood in the way is gone, and all the rest if it is in doubt. */
export async function readFailedAgain(): Promise<void> {
  const again = [...onShow].filter((reading) => isDoubted || reading.failed)
  isDoubted = false
  await Promise.all(again.map((reading) => reading.load()))
}
connectivity.onRecovery(readFailedAgain)

/**
 * After a change that failed: where it may have been made all the same, or somebody else was faster, all that is on show
 * is read again, at once or as soon as the server is back.
 */
export async function readAfter(error: unknown): Promise<void> {
  if (!isOutdating(error)) return
  isDoubted = true
  if (hasNoAnswer(error)) await connectivity.confirmLoss(connectivity.recovered)
  if (!connectivity.online) return
  if (isLost(error)) lookAgain()
  await readFailedAgain()
}

/**
 * Something read from the server. Only the newest answer counts, and a failure that is on show is read again once the
 * server is back.
 */
export class Reading<T> {
  loading = $state(false)

  #value = $state.raw<T>()
  #failure = $state.raw<{ error: unknown }>()
  #read: (signal: AbortSignal) => Promise<T>
  #newest: AbortController | undefined
  #shown = createSubscriber(() => {
    onShow.add(this)
    return () => void onShow.delete(this)
  })

  constructor(read: (signal: AbortSignal) => Promise<T>) {
    this.#read = read
  }

  get value(): T | undefined {
    this.#shown()
    return this.#value
  }

  /** There is neither a value nor a failure to show. */
  get waiting(): boolean {
    return this.value === undefined && !this.failed
  }

  /** The last reading failed; what was there before stays. */
  get failed(): boolean {
    this.#shown()
    return this.#failure !== undefined
  }

  get error(): unknown {
    return this.failed ? this.#failure?.error : undefined
  }

  /** The server knows no such thing. */
  get missing(): boolean {
    return this.error instanceof ApiError && this.error.status === 404
  }

  /** Never rejects: a failure lands in `error`. */
  async load(): Promise<void> {
    this.cancel()
    this.#newest = new AbortController()
    const { signal } = this.#newest
    this.loading = true
    try {
      const value = await heldUp(this.#read(signal), (error) => {
        if (signal.aborted) return
        this.#failure = { error }
        this.loading = false
      })
      if (!signal.aborted) keepFocus(() => this.#settle(value))
    } catch (error) {
      if (!signal.aborted) this.#settle(this.#value, { error })
    }
  }

  /**
   * For `$effect(() => reading.follow())`: starts afresh whenever what the read looks at changes, and ends with the view.
   * What is `known` already stands until the answer comes.
   */
  follow(known?: T): () => void {
    this.cancel()
    this.#settle(known)
    void this.load()
    return () => this.cancel()
  }

  /** Takes what the server answered to a change. */
  set(value: T): void {
    this.cancel()
    this.#settle(value)
  }

  reset(): void {
    this.cancel()
    this.#settle(undefined)
  }

  /** Drops the answer that is on its way. */
  cancel(): void {
    this.#newest?.abort()
    this.#newest = undefined
    this.loading = false
  }

  #settle(value: T | undefined, failure?: { error: unknown }): void {
    this.#newest = undefined
    this.loading = false
    this.#value = value
    this.#failure = failure
  }
}
