/** Event emitter. Each call of `add` counts for itself, also with a function that is there already. */
export class Listeners<Args extends unknown[] = []> {
  #all: ((...args: Args) => void)[] = []

  /** Answers how to stop listening. */
  add = (listener: (...args: Args) => void): (() => void) => {
    const own = (...args: Args) => listener(...args)
    this.#all = [...this.#all, own]
    return () => {
      this.#all = this.#all.filter((each) => each !== own)
    }
  }

  /** Who comes meanwhile counts from the next time, and who goes is not called any more. */
  call(...args: Args): void {
    for (const listener of this.#all) if (this.#all.includes(listener)) listener(...args)
  }
}
