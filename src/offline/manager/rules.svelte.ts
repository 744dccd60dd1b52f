import { ApiError } from '#core/api/errors.ts'
import { keep, readKept } from '#core/plain/storage.ts'
import { shellLink } from '#core/platform/native-shell.ts'
import { ignore } from '#core/platform/storage/errors.ts'
import type { OfflineRule } from '../records.ts'
import { fileCaps } from './device.ts'
import type { Owner } from './owner.svelte.ts'
import { background } from './server.ts'

const keyOf = (profileId: string) => `orvan.offline.rules.${profileId}`

/** With what `shellLink` held when the server heard of it. */
type KeptRule = OfflineRule & { seenAs?: string | undefined }

const heard = (rule: OfflineRule): KeptRule => ({ ...rule, seenAs: shellLink.seenAs })

export const storedRules = (profileId: string): KeptRule[] => readKept(keyOf(profileId), Array.isArray) ?? []

/** Which the server does not know, since it sees a new device in this one. */
export const unheardRules = (profileId: string): OfflineRule[] =>
  storedRules(profileId).filter(({ seenAs }) => seenAs !== shellLink.seenAs)

function unlessRefused(error: unknown): void {
  if (!(error instanceof ApiError) || error.lost || error.status === 429) throw error
}

/** The series that one profile keeps on this device; stored, so that they show without a network. */
export class Rules {
  list = $state.raw<readonly KeptRule[]>([])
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
    const isCurrent = () => this.#owner.speaksFor(profileId) && saves === this.#saves
    const rules = isCurrent() && (await this.#read(profileId, isCurrent).catch(ignore))
    // A rule saved meanwhile is newer than the answer.
    if (this.profileId !== profileId || saves !== this.#saves) return
    if (rules && this.#owner.speaksFor(profileId)) this.#set(profileId, rules.map(heard))
    else this.stale = true
  }

  /** The server's, once it has got back those that it does not know any more. */
  async #read(profileId: string, isCurrent: () => boolean): Promise<OfflineRule[] | undefined> {
    // Of this moment: another reading may give them back before the server's old answer is here.
    const unheard = unheardRules(profileId)
    const { items } = await background().rules()
    const lost = unheard.filter((rule) => !items.some(({ series_id }) => series_id === rule.series_id))
    const device = lost.length > 0 ? await fileCaps() : undefined
    const saved: OfflineRule[] = []
    for (const rule of lost) {
      if (!isCurrent()) return
      const answer = await background().putRule(rule.series_id, rule, device).catch(unlessRefused)
      if (answer) saved.push(answer.rule)
    }
    return [...items, ...saved]
  }

  /** Notes what the server has confirmed for a series: its rule, or that it has none. */
  saved(profileId: string, seriesId: string, rule?: OfflineRule): void {
    this.#saves++
    const before = this.profileId === profileId ? this.list : storedRules(profileId)
    const others = before.filter(({ series_id }) => series_id !== seriesId)
    this.#set(profileId, rule ? [...others, heard(rule)] : others)
  }

  #set(profileId: string, rules: KeptRule[]): void {
    keep(keyOf(profileId), rules)
    if (profileId === this.#owner.profileId) this.#show(profileId, rules, false)
  }

  #show(profileId: string, rules: KeptRule[], stale: boolean): void {
    this.list = rules
    this.profileId = profileId
    this.stale = stale
  }
}
