import { untrack } from 'svelte'
import { settled } from '../api/settled.ts'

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
 * Theirs, with what was put in here since all of `before`, and without what was taken out. For records, `nameOf` tells
 * which two are the same.
 */
export function mergeLists<T>(
  before: T[][],
  mine: T[],
  theirs: T[],
  nameOf: (entry: T) => unknown = (entry) => entry,
): T[] {
  const holds = (entry: T) => (list: T[]) => list.some((each) => nameOf(each) === nameOf(entry))
  return [
    ...mine.filter((entry) => holds(entry)(theirs) || !before.every(holds(entry))),
    ...theirs.filter((entry) => !before.some(holds(entry)) && !holds(entry)(mine)),
  ]
}

function mergeValues(before: unknown[], mine: unknown, theirs: unknown): unknown {
  if (before.every((each) => isSame(mine, each))) return theirs
  if (isPlainList(mine) && isPlainList(theirs) && before.every(isPlainList)) return mergeLists(before, mine, theirs)
  if (!isTable(mine) || !isTable(theirs) || !before.every(isTable)) return mine
  const at = (key: string) => before.map((each) => each[key])
  const keys = new Set([...Object.keys(theirs), ...Object.keys(mine)])
  return Object.fromEntries([...keys].map((key) => [key, mergeValues(at(key), mine[key], theirs[key])]))
}

/**
 * Three-way merge: theirs, but for what was changed here. There are several values `before` when nobody knows which one
 * is stored, and then only what is the same as all of them is no change. A list of records is one value.
 */
export const merge = mergeValues as <T>(before: T[], mine: T, theirs: T) => T

/**
 * Concurrent edits, merged: the form of a document that others may change meanwhile. What was not touched here follows
 * the document, and what was changed here stays until it is saved.
 */
export class Draft<Source, Form extends object> {
  form: Form

  /** What the form was filled with. */
  #base: Form
  /** What was sent without an answer, and may be stored by now. */
  #unanswered = $state.raw<Form[]>([])
  #toForm: (source: Source) => Form
  /** All of it was put in here, so until it is saved none of it follows the document. */
  #filled = false

  constructor(source: Source, toForm: (source: Source) => Form) {
    this.#base = $state.raw(toForm(source))
    this.form = $state(toForm(source))
    this.#toForm = toForm
  }

  get #before(): Form[] {
    return [this.#base, ...this.#unanswered]
  }

  get changed(): boolean {
    const form = $state.snapshot(this.form)
    return this.#before.some((each) => !isSame(form, each))
  }

  /** Replaces the whole form. What already stood there is meant as well, whatever others save meanwhile. */
  fill(form: Form): void {
    this.form = form
    this.#filled = true
  }

  follow(source: Source): void {
    const theirs = this.#toForm(source)
    untrack(() => {
      const mine = $state.snapshot(this.form) as Form
      if (!this.#filled) this.form = merge(this.#before, mine, theirs)
      this.#unanswered = this.#unanswered.map((sent) => merge([this.#base], sent, theirs))
      this.#base = theirs
    })
  }

  /**
   * Sends the form on top of what others have saved since, and answers the document as it was saved. The whole form
   * outlives a `read` that no longer finds the document.
   */
  async save<Saved extends Source>(
    read: () => Promise<Saved | undefined>,
    send: (form: Form) => Promise<Saved>,
  ): Promise<Saved> {
    const latest = await read()
    if (latest !== undefined) this.follow(latest)
    return this.saveAsIs(read, send)
  }

  /**
   * Sends the form as it stands; what is typed meanwhile outlives the answer. Only when that is lost the document is
   * read, which tells whether it was saved.
   */
  async saveAsIs<Saved extends Source>(
    read: () => Promise<Saved | undefined>,
    send: (form: Form) => Promise<Saved>,
  ): Promise<Saved> {
    const sent = $state.snapshot(this.form) as Form
    const find = async () => {
      this.#unanswered = [...this.#unanswered, sent]
      const stored = await read()
      if (stored === undefined) throw new Error('there is nothing to compare with')
      this.follow(stored)
      return isSame(this.#toForm(stored), sent) ? stored : undefined
    }
    const saved = await settled(() => send(sent), find)
    this.#filled = false
    this.#unanswered = []
    this.#base = sent
    this.follow(saved)
    return saved
  }
}
