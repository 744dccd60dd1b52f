/** Debounce: runs a task later; asked again before, it starts the wait anew. */
export class Timer {
  readonly #task: () => unknown
  #pending: { timer: ReturnType<typeof setTimeout>; due: number } | undefined

  constructor(task: () => unknown) {
    this.#task = task
  }

  set(ms: number): void {
    this.cancel()
    const run = () => {
      this.#pending = undefined
      this.#task()
    }
    this.#pending = { timer: setTimeout(run, ms), due: Date.now() + ms }
  }

  setUnlessSooner(ms: number): void {
    if (!this.#pending || this.#pending.due > Date.now() + ms) this.set(ms)
  }

  cancel(): void {
    clearTimeout(this.#pending?.timer)
    this.#pending = undefined
  }
}
