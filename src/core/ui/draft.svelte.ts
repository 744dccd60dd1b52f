import { untrack } from 'svelte'

const isTable = (value: unknown): value is Record<string, unknown> =>
  typeof value === 'object' && value !== null && !Array.isArray(value)

function isSame(a: unknown, b: unknown): boolean {
  if (Array.isArray(a) && Array.isArray(b)) return a.length === b.length && a.every((each, i) => isSame(each, b[i]))
  if (!isTable(a) || !isTable(b)) return a === b
  return [...new Set([...Object.keys(a), ...Object.keys(b)])].every((key) => isSame(a[key], b[key]))
}

/** A list of ids or words; which of two records stand for the same thing, nobody here can tell. */
const isPlainList = (value: unknown): value is unknown[] => Array.isArray(value) && !value.some(isTable)

/**
 * Theirs, with what was put in here since `base`, and without what was taken out. For records, `nameOf` tells which two
 * are the same.
 */
export function mergeLists<T>(
  base: T[],
  mine: T[],
  theirs: T[],
  nameOf: (entry: T) => unknown = (entry) => entry,
): T[] {
  const holds = (list: T[], entry: T) => list.some((each) => nameOf(each) === nameOf(entry))
  return [
    ...mine.filter((entry) => holds(theirs, entry) || !holds(base, entry)),
    ...theirs.filter((entry) => !holds(base, entry) && !holds(mine, entry)),
  ]
}

/** Theirs, but for what was changed here since `base`. A list of records is one value. */
export function merge<T>(base: T, mine: T, theirs: T): T {
  if (isSame(mine, base)) return theirs
  if (isPlainList(base) && isPlainList(mine) && isPlainList(theirs)) return mergeLists(base, mine, theirs) as T
  if (!isTable(base) || !isTable(mine) || !isTable(theirs)) return mine
  const keys = new Set([...Object.keys(theirs), ...Object.keys(mine)])
  return Object.fromEntries([...keys].map((key) => [key, merge(base[key], mine[key], theirs[key])])) as T
}

/**
 * The form of a document that others may change meanwhile. What was not touched here follows the document, and what was
 * changed here stays until it is saved.
 */
export class Draft<Source, Form extends object> {
  form: Form

  /** What the form was filled with. */
  #base: Form
  #toForm: (source: Source) => Form
  /** All of it was put in here, so until it is saved none of it follows the document. */
  #filled = false

  constructor(source: Source, toForm: (source: Source) => Form) {
    this.#base = $state.raw(toForm(source))
    this.form = $state(toForm(source))
    this.#toForm = toForm
  }

  get changed(): boolean {
    return !isSame($state.snapshot(this.form), this.#base)
  }

  /** Replaces the whole form. What already stood there is meant as well, whatever others save meanwhile. */
  fill(form: Form): void {
    this.form = form
    this.#filled = true
  }

  follow(source: Source): void {
    const theirs = this.#toForm(source)
    untrack(() => {
      if (!this.#filled) this.form = merge(this.#base, $state.snapshot(this.form) as Form, theirs)
      this.#base = theirs
    })
  }

  /**
   * Sends the form on top of what others have saved since, and answers the document as it was saved. What is typed
   * meanwhile outlives the answer, and the whole form a `read` that no longer finds the document.
   */
  async save<Saved extends Source>(
    read: () => Promise<Source | undefined>,
    send: (form: Form) => Promise<Saved>,
  ): Promise<Saved> {
    const latest = await read()
    if (latest !== undefined) this.follow(latest)
    const sent = $state.snapshot(this.form) as Form
    const saved = await send(sent)
    this.#filled = false
    this.#base = sent
    this.follow(saved)
    return saved
  }
}
