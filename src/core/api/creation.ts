import { settled } from './settled.ts'

interface Wanted<T> {
  /** What is there already, as far as this page knows. */
  known: readonly { id?: string | undefined }[]
  isIt: (each: T) => boolean
  create: () => Promise<T>
  /** Brings what an earlier try has made up to what is wanted by now. */
  amend?: (made: T) => T | Promise<T>
}

/**
 * Idempotent create: makes one thing and not two. When the answer to a try was lost, the server may have made it all
 * the same, so it is looked for there, at once and before the next try.
 */
export class Creation<T extends { id: string }> {
  #read: () => Promise<readonly T[]>
  /** Ids from before the try whose answer was lost. */
  #before: ReadonlySet<string | undefined> | undefined

  constructor(read: () => Promise<readonly T[]>) {
    this.#read = read
  }

  async make({ known, isIt, create, amend }: Wanted<T>): Promise<T> {
    const found = await this.#find(isIt)
    const find = () => {
      this.#before ??= new Set(known.map(({ id }) => id))
      return this.#find(isIt)
    }
    const made = await (found ? (amend?.(found) ?? found) : settled(create, find))
    this.#before = undefined
    return made
  }

  async #find(isIt: (each: T) => boolean): Promise<T | undefined> {
    const before = this.#before
    return before && (await this.#read()).find((each) => !before.has(each.id) && isIt(each))
  }
}
