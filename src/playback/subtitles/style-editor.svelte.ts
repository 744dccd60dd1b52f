import { loadProfiles, profilesApi } from '#accounts/api/profiles.ts'
import { createViewerChain } from '#core/app/begun.ts'
import { profileState } from '#core/app/profiles.svelte.ts'
import { logRejection } from '#core/plain/log-rejection.ts'
import {
  editSubtitleStyle,
  presetStyle,
  resolveSubtitleStyle,
  type SubtitlePreset,
  type SubtitleSlot,
  type SubtitleStyle,
  type SubtitleTrackStyle,
} from '../subtitle-style.ts'

export type StyleSaveState = 'idle' | 'saving' | 'saved' | 'failed'

const SAVE_DELAY_MS = 400

type Amount = 'size_pct' | 'offset_pct' | 'background_opacity_pct' | 'line_spacing'

export const STEPS: Record<Amount, { step: number; min: number; max: number }> = {
  size_pct: { step: 10, min: 50, max: 300 },
  offset_pct: { step: 1, min: 0, max: 30 },
  background_opacity_pct: { step: 10, min: 0, max: 100 },
  line_spacing: { step: 0.1, min: 0.8, max: 2.5 },
}

/**
 * The look of the subtitles while it is being changed. Optimistic and debounced: shown at once, saved shortly after.
 */
export class StyleEditor {
  readonly #profile = profileState.current
  readonly locked = this.#profile?.kids === true

  #style = $state.raw(this.#profile?.sub_style as SubtitleStyle | undefined)
  #dual = $state(false)
  #slot = $state<SubtitleSlot>('primary')
  #saved = $state<StyleSaveState>('idle')

  readonly resolved = $derived(resolveSubtitleStyle(this.#style))
  readonly preset = $derived(this.#style?.preset ?? 'classic')
  readonly track = $derived(this.resolved[this.#slot])
  /** The second subtitle takes most of its look from the first while it stands above it. */
  readonly stacked = $derived(this.#slot === 'secondary' && this.track.position !== 'top')

  #timer: ReturnType<typeof setTimeout> | undefined
  readonly #inTurn = createViewerChain()
  /** Made before the profile was read again. */
  #edits: ((style: SubtitleStyle | undefined) => SubtitleStyle)[] = []

  constructor() {
    logRejection(this.#inTurn(() => this.#refresh()))
  }

  /** Another device may have changed the style since, and a style is saved as a whole. */
  async #refresh(): Promise<void> {
    await loadProfiles()
    const { current } = profileState
    if (!current || current.id !== this.#profile?.id) return
    this.#style = this.#edits.reduce<SubtitleStyle | undefined>(
      (style, edit) => edit(style),
      current.sub_style as SubtitleStyle | undefined,
    )
  }

  get dual(): boolean {
    return this.#dual
  }
  /** Which of the two is being changed. */
  get slot(): SubtitleSlot {
    return this.#slot
  }
  get saveState(): StyleSaveState {
    return this.#saved
  }

  setDual(dual: boolean): void {
    this.#dual = dual
    if (!dual) this.#slot = 'primary'
  }

  select(slot: SubtitleSlot): void {
    this.#slot = slot
  }

  choosePreset(preset: SubtitlePreset): void {
    this.#change(() => presetStyle(preset))
  }

  set<Field extends keyof SubtitleTrackStyle>(field: Field, value: SubtitleTrackStyle[Field]): void {
    const slot = this.#slot
    this.#change((style) => editSubtitleStyle(style, slot, field, value))
  }

  /** Up or down by one step. */
  move(field: Amount, direction: 1 | -1): void {
    const { step, min, max } = STEPS[field]
    const next = Math.round((this.track[field] + direction * step) * 100) / 100
    this.set(field, Math.min(max, Math.max(min, next)))
  }

  /** The screen goes away; a change still waiting is saved now. */
  leave(): void {
    if (this.#timer !== undefined) this.#save()
  }

  #change(edit: (style: SubtitleStyle | undefined) => SubtitleStyle): void {
    if (this.locked) return
    this.#edits.push(edit)
    this.#style = edit(this.#style)
    this.#saved = 'saving'
    clearTimeout(this.#timer)
    this.#timer = setTimeout(() => this.#save(), SAVE_DELAY_MS)
  }

  #save(): void {
    clearTimeout(this.#timer)
    this.#timer = undefined
    const profile = this.#profile
    if (!profile) return
    // One after the other, so that the last change is the one that stays.
    const save = async () => {
      const style = this.#style
      if (!style) return
      try {
        await profilesApi().update(profile.id, { sub_style: style })
        await loadProfiles()
        if (this.#style === style) this.#saved = 'saved'
      } catch (error) {
        console.error('subtitle style', error)
        this.#saved = 'failed'
      }
    }
    logRejection(this.#inTurn(save))
  }
}
