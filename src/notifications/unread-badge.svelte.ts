import { untrack } from 'svelte'
import { probeFetch } from '#core/app/server.ts'
import { session } from '#core/app/session.svelte.ts'
import { viewer } from '#core/app/viewer.svelte.ts'
import { Listeners } from '#core/plain/listeners.ts'
import { createPoller, type Poller } from '#core/plain/poller.ts'

const POLL_MS = 30_000

/** How many notifications of the account are unread, as the server last told. */
class UnreadBadge {
  #count = $state(0)
  #sets = 0
  #poller: Poller | undefined
  #risen = new Listeners()

  constructor() {
    // Somebody may sign out where there is no bell to notice it.
    viewer.onChange(() => {
      this.set(0)
      this.refresh()
    })
  }

  get count(): number {
    return this.#count
  }

  set(count: number): void {
    this.#sets++
    this.#count = Math.max(count, 0)
  }

  /** Call it when asking the server: an answer that was asked for before the last `set` knows less than that did. */
  asking(): () => boolean {
    const sets = this.#sets
    return () => sets === this.#sets
  }

  /** Takes the server's count. What it holds beyond the one here has come since. */
  hear(count: number): void {
    const hasRisen = count > this.#count
    this.#count = count
    if (hasRisen) this.#risen.call()
  }

  /** Polls whenever somebody is signed in, until the answer is called. */
  follow(): () => void {
    return $effect.root(() => {
      const signIn = $derived(session.status === 'signedIn' ? viewer.signIn : undefined)
      $effect(() => {
        if (!signIn) return this.set(0)
        // One for each sign-in: a read of the last one that still hangs must not hold up the first of this one.
        const poller = createPoller({ run: () => this.#read(), intervalMs: POLL_MS })
        this.#poller = poller
        untrack(poller.start)
        return poller.stop
      })
    })
  }

  /** Something has come that nobody on this page has read yet. Answers how to stop. */
  onRise(listener: () => void): () => void {
    return this.#risen.add(listener)
  }

  refresh(): void {
    this.#poller?.refresh()
  }

  /** Beside the API client: a refusal in the background must not end the session. */
  async #read(): Promise<void> {
    const isNewest = this.asking()
    const answer = await probeFetch('/me/notifications/unread-count')
    if (!answer.ok) throw new Error(`unread count: ${answer.status}`)
    const count = (await answer.json())?.unread_count
    if (typeof count === 'number' && isNewest()) this.hear(count)
  }
}

export const unreadBadge = new UnreadBadge()
