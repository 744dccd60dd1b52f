/** The result of a test. It holds only for the values that were tested, and only the newest test counts. */
export class Verdict<T> {
  #held = $state.raw<{ about: string; value?: T | undefined }>()
  #values: () => unknown

  constructor(values: () => unknown) {
    this.#values = values
  }

  get #about(): string {
    return JSON.stringify(this.#values())
  }

  get value(): T | undefined {
    return this.#held?.about === this.#about ? this.#held.value : undefined
  }

  async take(test: () => Promise<T | undefined>): Promise<void> {
    const running = { about: this.#about }
    this.#held = running
    const value = await test()
    if (this.#held === running) this.#held = { ...running, value }
  }

  /** For a change that alters nothing that was tested: a saved secret leaves its field. */
  keepThrough(change: () => void): void {
    const { value } = this
    change()
    this.#held = { about: this.#about, value }
  }

  forget(): void {
    this.#held = undefined
  }
}
