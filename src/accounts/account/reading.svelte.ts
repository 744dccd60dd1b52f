import { connectivity } from '../../core/app/connectivity.svelte.ts'
import { keepFocus } from '../../core/tv/focus.ts'

/**
 * Something a panel shows from the server, made while the panel is. It is read again after every change and, if it
 * failed, once the server is back; only the newest answer counts.
 */
export class Reading<T> {
  value = $state.raw<T>()
  /** The last reading failed; what was there before stays. */
  failed = $state(false)

  #read: () => Promise<T>
  #newest = 0

  constructor(read: () => Promise<T>) {
    this.#read = read
    $effect(() =>
      connectivity.onRecovery(() => {
        if (this.failed) void this.load()
      }),
    )
  }

  async load(): Promise<void> {
    const turn = ++this.#newest
    try {
      const value = await this.#read()
      if (turn === this.#newest) keepFocus(() => this.set(value))
    } catch {
      if (turn === this.#newest) this.failed = true
    }
  }

  /** Takes what the server answered to a change. */
  set(value: T): void {
    this.#newest++
    this.value = value
    this.failed = false
  }
}
