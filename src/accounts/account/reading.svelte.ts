import { keepFocus } from '../../core/tv/focus.ts'

/** Something a panel shows from the server. It is read again after every change, and only the newest answer counts. */
export class Reading<T> {
  value = $state.raw<T>()
  /** The last reading failed; what was there before stays. */
  failed = $state(false)

  #read: () => Promise<T>
  #newest = 0

  constructor(read: () => Promise<T>) {
    this.#read = read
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
