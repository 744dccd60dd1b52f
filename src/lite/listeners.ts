export class Listeners<Args extends unknown[] = []> {
  #all: ((...args: Args) => void)[] = []

  /** Answers how to stop listening. */
  add = (listener: (...args: Args) => void): (() => void) => {
    this.#all = [...this.#all, listener]
    return () => {
      this.#all = this.#all.filter((each) => each !== listener)
    }
  }

  /** Who comes or goes meanwhile counts from the next time. */
  call(...args: Args): void {
    for (const listener of this.#all) listener(...args)
  }
}
