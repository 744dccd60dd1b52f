/** What is paused may still move a little. */
const SAME_PLACE_S = 1
/** Whoever comes back sooner has hardly watched on elsewhere. */
export const FRESH_MS = 300_000

/**
 * Where something stands as the server has it from here, or has said itself. Told again, that would take it back from
 * where another device has come to since, and undo a mark.
 */
export class ToldPlace {
  #position = Number.NaN
  #of = ''
  #at = 0
  /** Counts what was said; only the last word says where it stands. */
  #words = 0

  /** The server knows. `of` names what stands there, for those who play one thing after another. */
  known(position: number, of = ''): void {
    this.#words++
    this.#position = position
    this.#of = of
    this.#at = Date.now()
  }

  /** The server is being told; `heard` settles with false, or fails, when it has not heard. */
  async tell(heard: Promise<unknown>, position: number, of = ''): Promise<void> {
    this.forget()
    const word = this.#words
    const answer = await heard.catch(() => false)
    if (answer !== false && word === this.#words) this.known(position, of)
  }

  forget(): void {
    this.known(Number.NaN)
  }

  /** There is nothing to tell: nobody has moved it since. */
  has(position: number, of = ''): boolean {
    return of === this.#of && Math.abs(position - this.#position) < SAME_PLACE_S
  }

  /** The same, but for so long that another device may have gone on from there. */
  mayHaveMoved(position: number, of = ''): boolean {
    return this.has(position, of) && Date.now() - this.#at >= FRESH_MS
  }
}
