import { viewer } from '../app/viewer.svelte.ts'
import { hintsApi } from './api.ts'
import type { HintSettings } from './exchanges.ts'

type Status = 'idle' | 'loading' | 'ready' | 'failed'

/** Which tips the chosen profile still wants to see, and which one is on the page: never two at once. */
class Hints {
  #status = $state<Status>('idle')
  #enabled = $state(true)
  #dismissed = $state.raw<readonly string[]>([])
  #showing = $state<string>()

  #loading: Promise<void> | undefined

  constructor() {
    viewer.onChange(() => this.clear())
  }

  get status(): Status {
    return this.#status
  }
  get enabled(): boolean {
    return this.#enabled
  }
  get dismissed(): readonly string[] {
    return this.#dismissed
  }
  get showing(): string | undefined {
    return this.#showing
  }
  get ready(): boolean {
    return this.#status === 'ready'
  }

  /** Loads what the chosen profile wants; a failed load is tried again by the next call. */
  async ensure(): Promise<void> {
    if (viewer.known !== 'profile' || this.ready) return
    this.#loading ??= this.#load()
    return this.#loading
  }

  async #load(): Promise<void> {
    const current = viewer.asking()
    this.#status = 'loading'
    try {
      const answer = await hintsApi().get()
      if (current()) this.#apply(answer)
    } catch {
      if (current()) this.#status = 'failed'
    }
    if (current()) this.#loading = undefined
  }

  due(id: string): boolean {
    return this.ready && this.#enabled && !this.#dismissed.includes(id)
  }

  /** Takes the one place for tips; false while another tip has it. */
  claim(id: string): boolean {
    if (this.#showing !== undefined && this.#showing !== id) return false
    this.#showing = id
    return true
  }

  release(id: string): void {
    if (this.#showing === id) this.#showing = undefined
  }

  dismiss(id: string): void {
    this.release(id)
    if (this.#dismissed.includes(id)) return
    this.#dismissed = [...this.#dismissed, id]
    // Lost, it only means that the tip comes once more.
    hintsApi()
      .dismiss(id)
      .catch(() => {})
  }

  async setEnabled(on: boolean): Promise<void> {
    await this.ensure()
    const before = this.#enabled
    this.#enabled = on
    if (!on) this.#showing = undefined
    await this.#change(hintsApi().setEnabled(on), () => {
      this.#enabled = before
    })
  }

  /** Brings back every tip that was put away. */
  async reset(): Promise<void> {
    await this.ensure()
    await this.#change(hintsApi().reset())
  }

  clear(): void {
    this.#loading = undefined
    this.#status = 'idle'
    this.#enabled = true
    this.#dismissed = []
    this.#showing = undefined
  }

  async #change(answer: Promise<HintSettings>, undo?: () => void): Promise<void> {
    const current = viewer.asking()
    try {
      const settings = await answer
      if (current()) this.#apply(settings)
    } catch (error) {
      if (!current()) return
      undo?.()
      throw error
    }
  }

  #apply({ enabled, dismissed }: HintSettings): void {
    this.#enabled = enabled
    this.#dismissed = dismissed
    this.#status = 'ready'
  }
}

export const hints = new Hints()
