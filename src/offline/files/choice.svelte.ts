/*
 * Keeps what somebody wishes apart from what the server offers, and derives from both what can be
 * requested. `load` sets the title and version and fetches the options; the derived fields then
 * follow by themselves, and `request` is built from them.
 */
import { holdFocus } from '#core/ui/in-place.ts'
import { Reading } from '#core/ui/reading.svelte.ts'
import { offline } from '../offline.svelte.ts'
import { filesApi } from './api.ts'
import type { FileKind, FileRequest } from './records.ts'

/**
 * Falls back to the first id on offer, and to an empty text when there is none.
 */
const among = (ids: readonly string[] = [], wished: string) => (ids.includes(wished) ? wished : (ids[0] ?? ''))

/** Which files of a title somebody wants. A wish holds as long as the server offers it. */
export class FileChoice {
  itemId = $state('')
  /** Empty for the title's own default. */
  versionId = $state('')
  /**
   * The fallbacks below never overwrite this. A wish for `on_the_fly` reads as `original` on a
   * title without conversion and counts again on the next title that has it.
   */
  wished = $state({ kind: 'original' as FileKind, preset: '', conversion: '' })
  readonly options = new Reading(async () => {
    const { itemId, versionId } = this
    return filesApi().options(itemId, await offline.caps(), versionId || undefined)
  })

  readonly presets = $derived(this.options.value?.presets ?? [])
  readonly kinds: FileKind[] = $derived([
    'original',
    ...(this.presets.length > 0 ? (['preset'] as const) : []),
    ...(this.options.value?.convert ? (['on_the_fly'] as const) : []),
  ])
  readonly kind = $derived(this.kinds.includes(this.wished.kind) ? this.wished.kind : 'original')
  readonly preset = $derived(this.presets.find(({ id }) => id === this.wished.preset) ?? this.presets[0])
  readonly conversion = $derived(among(this.options.value?.conversion_presets, this.wished.conversion))
  readonly original = $derived(
    this.options.value?.versions.find(({ id }) => id === this.versionId) ?? this.options.value?.original,
  )

  /** Nothing while a format is still missing. */
  get request(): FileRequest | undefined {
    const { itemId, kind, versionId } = this
    const preset = { original: undefined, preset: this.preset?.id, on_the_fly: this.conversion }[kind]
    const request = { item_id: itemId, kind, preset, version_id: versionId || undefined }
    // The original needs no format; the other kinds are held back while theirs is undefined or
    // empty.
    return kind === 'original' || preset ? request : undefined
  }

  /**
   * Without arguments it loads the same title again, but goes back to the default version.
   */
  async load(itemId = this.itemId, versionId = ''): Promise<void> {
    const giveBackFocus = holdFocus()
    this.itemId = itemId
    this.versionId = versionId
    await this.options.load()
    giveBackFocus()
  }
}
