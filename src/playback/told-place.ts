/** What is paused may still move a little. */
const SAME_PLACE_S = 1
/** Whoever has heard nothing for longer may have been overtaken by another device. */
export const FRESH_MS = 300_000

interface Place {
  position: number
  of: string
  /** The server has it, or will. */
  isSafe: boolean
}

const isNear = (place: Place, position: number) => Math.abs(place.position - position) < SAME_PLACE_S

/**
 * What the server may have from here of where something stands, and since when. A player that has heard nothing for long
 * tells nothing, and goes on with nothing, until the server has said where things stand: it would take back what was
 * watched elsewhere, or undo a mark.
 */
export class ToldPlace {
  /** What the server has heard, or has said itself; then what it was told since and may not have yet. */
  #places: [Place, ...Place[]]
  #heardAt = Date.now()
  #freshMs: number

  /** `of` names what stands there, or how. */
  constructor(of = '', freshMs = FRESH_MS) {
    this.#places = [{ position: Number.NaN, of, isSafe: true }]
    this.#freshMs = freshMs
  }

  /** The server knows. */
  known(position: number, of = this.#places[0].of): void {
    this.#places = [{ position, of, isSafe: true }]
    this.#heardAt = Date.now()
  }

  /** The server is being told; `heard` settles with false, or fails, when it has not heard, with `kept` when it will. */
  async tell(heard: Promise<unknown>, position: number, of = ''): Promise<void> {
    const place = { position, of, isSafe: false }
    const toldAt = Date.now()
    this.#places.push(place)
    const answer = await heard.catch(() => false)
    // An answer to an older word says nothing when a later one was heard.
    const age = this.#places.indexOf(place)
    if (answer === false || age < 0) return
    place.isSafe = true
    // Until the server has got to what is kept for it, it says an older place.
    if (answer !== 'kept') this.#places.splice(0, age)
    // A device may have slept before it got to the answer.
    this.#heardAt = Math.max(this.#heardAt, toldAt)
  }

  /** It stands where this device has it: somebody has just said where to go on, or the server has nothing newer. */
  confirmed(): void {
    this.#heardAt = Date.now()
  }

  /** There is nothing to tell: nobody has moved it since. */
  has(position: number, of = ''): boolean {
    const [last] = this.#places.slice(-1)
    return last?.isSafe === true && last.of === of && isNear(last, position)
  }

  /** By the clock, as a device that sleeps hears nothing either. */
  get isOld(): boolean {
    return Date.now() - this.#heardAt >= this.#freshMs
  }

  /** What the server says is from here: nobody has gone on elsewhere, and the place on this device stands. */
  isFromHere(position: number, of?: string): boolean {
    return this.#places.some((place) => isNear(place, position) && (of ?? place.of) === place.of)
  }
}
