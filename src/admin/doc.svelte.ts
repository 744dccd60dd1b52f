import type { Conditional } from '#core/api/client.ts'
import { Reading } from '#core/ui/reading.svelte.ts'
import { haltOf, type NoteAuth } from './halt.ts'

/** One document of the server that a poller can keep up to date. Only the newest answer counts. */
export class AdminDoc<T> {
  #reading: Reading<T>
  #fetch: (signal: AbortSignal) => Promise<T>

  /** Without `onHalt` a 401 or 403 is a failure like any other. */
  #onHalt: NoteAuth | undefined

  constructor(fetcher: (signal: AbortSignal) => Promise<T>, onHalt?: NoteAuth) {
    this.#onHalt = onHalt
    this.#fetch = (signal) =>
      fetcher(signal).catch((error) => {
        onHalt?.(error)
        throw error
      })
    this.#reading = new Reading(this.#fetch)
  }

  /** The last data received; it stays through later failures. */
  get data(): T | undefined {
    return this.#reading.value
  }

  /** Takes what the server answered to a change, and drops a read that began before it. */
  set data(value: T) {
    this.#reading.set(value)
  }

  get error(): unknown {
    return this.#reading.error
  }

  get status(): 'loading' | 'ready' | 'error' {
    return this.data !== undefined ? 'ready' : this.failed ? 'error' : 'loading'
  }

  /** The last reading failed; a halt is the console's to show. */
  get failed(): boolean {
    return this.#reading.failed && !(this.#onHalt && haltOf(this.error))
  }

  /** Rejects when it fails, so that a poller backs off. */
  async load(): Promise<void> {
    await this.#reading.load()
    if (this.failed) throw this.error
  }

  /**
   * As it is now, for a save that must not undo what others did. It waits for an answer of its own: a poll that begins
   * meanwhile would have `load` end with what was known before.
   */
  async latest(): Promise<T> {
    this.data = await this.#fetch(new AbortController().signal)
    return this.data
  }

  /** Like `load`, but never rejects: a failure is left to `error`. */
  reload(): Promise<void> {
    return this.#reading.load()
  }

  /** Sets `data` after a change to a part of it. Without data there is nothing to change. */
  update(change: (data: T) => T): void {
    if (this.data !== undefined) this.data = change(this.data)
  }

  /** For a document that is about something else from now on. */
  reset(): void {
    this.#reading.reset()
  }
}

/** A fetcher for which an unchanged document costs only a 304. */
export function etagCached<T>(fetch: (etag?: string) => Promise<Conditional<T>>): () => Promise<T> {
  let held: { etag: string | undefined; data: T } | undefined
  return async () => {
    let answer = await fetch(held?.etag)
    if (answer.notModified && !held) answer = await fetch()
    if (!answer.notModified) held = answer
    if (!held) throw new Error('"not modified" without a document')
    return held.data
  }
}
