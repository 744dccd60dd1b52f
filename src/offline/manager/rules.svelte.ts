import { keep, readKept } from '#core/plain/storage.ts'
import type { OfflineRule } from '../records.ts'
import type { Owner } from './owner.svelte.ts'
import { background } from './server.ts'

const keyOf = (profileId: string) => `orvan.offline.rules.${profileId}`

export const storedRules = (profileId: string): OfflineRule[] => readKept(keyOf(profileId), Array.isArray) ?? []

/** The series that one profile keeps on this device; stored, so that they show without a network. */
export class Rules {
  list = $state.raw<readonly OfflineRule[]>([])
  /** The server has not confirmed the list. */
  stale = $state(false)
  profileId = $state('')
  readonly #owner: Owner
  #saves = 0

  constructor(owner: Owner) {
    this.#owner = owner
  }

  get current(): readonly OfflineRule[] {
    return this.profileId === this.#owner.profileId ? this.list : []
  }

  ruleFor(seriesId: string | undefined): OfflineRule | undefined {
    return this.current.find((rule) => rule.series_id === seriesId)
  }

  async load(): Promise<void> {
    const { profileId } = this.#owner
    if (!profileId) return
    if (this.profileId !== profileId) this.#show(profileId, storedRules(profileId), true)
    const saves = this.#saves
    const answer =
      this.#owner.speaksFor(profileId) &&
      (await background()
        .rules()
        .catch(() => {}))
    // A rule saved meanwhile is newer than the answer.
    if (this.profileId !== profileId || saves !== this.#saves) return
    if (answer && this.#owner.speaksFor(profileId)) this.#set(profileId, answer.items)
    else this.stale = true
  }

  /** Notes what the server has confirmed for a series: its rule, or that it has none. */
  saved(profileId: string, seriesId: string, rule?: OfflineRule): void {
    this.#saves++
    const before = this.profileId === profileId ? this.list : storedRules(profileId)
    const others = before.filter(({ series_id }) => series_id !== seriesId)
    this.#set(profileId, rule ? [...others, rule] : others)
  }

  #set(profileId: string, rules: OfflineRule[]): void {
    keep(keyOf(profileId), rules)
    if (profileId === this.#owner.profileId) this.#show(profileId, rules, false)
  }

  #show(profileId: string, rules: OfflineRule[], stale: boolean): void {
    this.list = rules
    this.profileId = profileId
    this.stale = stale
  }
}
