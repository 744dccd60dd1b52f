import { Attempt } from '#core/ui/attempt.svelte.ts'
import { merge } from '#core/ui/draft.svelte.ts'
import { Reading } from '#core/ui/reading.svelte.ts'
import { exclusionsApi } from './api.ts'

/** One entry to a line, without blanks and repeats. */
const listOf = (text: string) => [...new Set(text.split('\n').map((line) => line.trim()))].filter(Boolean)

/** The excluded folders as the server holds them, and as they are being edited. */
export class Exclusions {
  readonly #api = exclusionsApi()
  readonly reading = new Reading(() => this.#api.read())
  readonly saving = new Attempt(() => ({ key: 'admin.libs.exclusionsSaveError' }))

  /** Typed over until the next read or save replaces them. */
  patterns = $derived(this.#stored('patterns'))
  mounts = $derived(this.#stored('mount_mappings'))

  readonly changed = $derived(
    this.patterns !== this.#stored('patterns') || this.mounts !== this.#stored('mount_mappings'),
  )

  #stored(list: 'patterns' | 'mount_mappings'): string {
    return this.reading.value?.[list].join('\n') ?? ''
  }

  async save(): Promise<void> {
    const read = this.reading.value
    // Without a read, a save would erase what the server holds.
    if (!read || !this.changed) return
    await this.saving.change(async () => {
      const latest = await this.#api.read()
      const lists = {
        patterns: merge(read.patterns, listOf(this.patterns), latest.patterns),
        mount_mappings: merge(read.mount_mappings, listOf(this.mounts), latest.mount_mappings),
      }
      await this.#api.save(lists)
      const saved = { ...latest, ...lists }
      this.reading.set(await this.#api.read().catch(() => saved))
      return { key: 'admin.libs.exclusionsSaved' }
    })
  }
}
