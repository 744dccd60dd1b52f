/*
 * Keeps the excluded folders in two forms: the last answer of the server in `reading`, and a draft
 * that the text fields edit line by line. A read feeds the draft, and a save tidies the draft,
 * writes it, reads it back and puts the result into `reading`.
 */
import { Attempt } from '#core/ui/attempt.svelte.ts'
import { Draft } from '#core/ui/draft.svelte.ts'
import { Reading } from '#core/ui/reading.svelte.ts'
import { exclusionsApi } from './api.ts'
import type { LibraryExclusions } from './exchanges.ts'

/** Without blanks and repeats. */
const tidy = (lines: string[]) => [...new Set(lines.map((line) => line.trim()))].filter(Boolean)

/** The excluded folders as the server holds them, and as they are being edited, one to a line. */
export class Exclusions {
  readonly #api = exclusionsApi()
  readonly reading = new Reading(async () => {
    const stored = await this.#api.read()
    // `#draft` is declared further down, but the await above lets all fields be set up before it
    // is used.
    this.#draft.follow(stored)
    return stored
  })
  readonly saving = new Attempt(() => ({ key: 'admin.libs.exclusionsSaveError' }))

  readonly #draft = new Draft<LibraryExclusions, LibraryExclusions>(
    { patterns: [], mount_mappings: [] },
    ({ patterns, mount_mappings }) => ({ patterns: [...patterns], mount_mappings: [...mount_mappings] }),
  )

  get patterns(): string {
    return this.#draft.form.patterns.join('\n')
  }
  set patterns(text: string) {
    // Blank lines and spaces stay while somebody types. They are dropped only on saving.
    this.#draft.form.patterns = text.split('\n')
  }
  get mounts(): string {
    return this.#draft.form.mount_mappings.join('\n')
  }
  set mounts(text: string) {
    this.#draft.form.mount_mappings = text.split('\n')
  }
  get changed(): boolean {
    return this.#draft.changed
  }

  async save(): Promise<void> {
    // Without a read, a save would erase what the server holds.
    if (!this.reading.value || !this.changed) return
    await this.saving.change(async () => {
      const saved = await this.#draft.save<LibraryExclusions>(this.#api.read, async ({ patterns, mount_mappings }) => {
        const lists = { patterns: tidy(patterns), mount_mappings: tidy(mount_mappings) }
        await this.#api.save(lists)
        // The write has succeeded by now, so a failed read must not turn it into a failure. The
        // lists just sent stand in.
        return this.#api.read().catch(() => lists)
      })
      // Laid over the former value, so that `download_folders` survives when only the two lists
      // came back.
      this.reading.set({ ...this.reading.value, ...saved })
      return { key: 'admin.libs.exclusionsSaved' }
    })
  }
}
