/*
 * Turns a few wishes into a download plan and queues its picks one after another. Aiming at a
 * device fills `sources`; the plan is derived from these and from the wishes, so it follows a
 * change in either. Queuing freezes that plan in `progress`, hands the picks to `offline.download`
 * in order, and clears `progress` at the end whatever the outcome.
 */
import type { Device } from '#accounts/records.ts'
import { ApiError, type Message } from '#core/api/client.ts'
import { ensureServerTexts, messageOr } from '#core/api/present.ts'
import { GoneError, viewer } from '#core/app/viewer.svelte.ts'
import { Attempt } from '#core/ui/attempt.svelte.ts'
import { Aimed } from '../aimed.svelte.ts'
import { offline } from '../offline.svelte.ts'
import { type TripGroup, tripCandidates } from './candidates.ts'
import { planTrip, ruleLimit, type TripPlan } from './plan.ts'
import { loadTripTarget, readTripLists, type TripLists } from './sources.ts'

const BUDGET_WHEN_UNKNOWN = 16_000_000_000

/** Tracks stand for their album too, which is what a plan would pick. */
const heldHere = () => offline.items.flatMap(({ itemId, album }) => (album?.id ? [itemId, album.id] : [itemId]))

/** What somebody wishes for a trip, the plan that follows from it, and its queuing. */
export class Trip {
  readonly #aimed = new Aimed(async (target) => {
    // Kept after the first read that succeeds and shared by later targets. A read that throws
    // assigns nothing, so the next aim tries again.
    this.#lists ??= await readTripLists()
    return loadTripTarget(this.#lists, target)
  })
  readonly sources = this.#aimed.reading
  readonly queuing = new Attempt()

  hours = $state<number | 'custom'>(5)
  /** As typed. */
  otherHours = $state<string | number | null | undefined>(8)
  groups = $state.raw<TripGroup[]>(['series', 'continue', 'movies'])
  episodes = $state<number | 'auto'>('auto')
  /**
   * A free space of 0 stays 0; only a missing one falls back to the fixed budget.
   */
  readonly mostBytes = $derived(this.sources.value?.free ?? BUDGET_WHEN_UNKNOWN)
  /** These two start afresh with every device. */
  budget = $derived.by(() => this.sources.value && this.mostBytes)
  preset = $derived.by(() => this.sources.value?.video.preferred)

  /** The plan stands still meanwhile: every queued pick would make room for another. */
  progress = $state.raw<{ plan: TripPlan; done: number }>()
  readonly plan = $derived.by(() => this.progress?.plan ?? this.#plan())

  #lists: TripLists | undefined

  aim(target?: Device): Promise<void> {
    this.queuing.clear()
    return this.#aimed.aim(target)
  }

  toggle(group: TripGroup): void {
    // The array is replaced, not changed in place, because raw state notices only an assignment. A
    // group that is switched on again goes to the end.
    this.groups = this.groups.includes(group) ? this.groups.filter((each) => each !== group) : [...this.groups, group]
  }

  /** Answers whether every pick was queued. */
  async queueTrip(): Promise<boolean> {
    const { plan, queuing } = this
    if (!plan?.picks.length) return false
    const ran = await queuing.run(async () => {
      // `#queue` returns its message instead of throwing it, so it is stored by hand, and the
      // answer below has to look at both `ran` and `failure`. Clearing `progress` in `finally`
      // lets the plan follow the wishes again even after a throw.
      queuing.failure = await this.#queue(plan).finally(() => (this.progress = undefined))
    })
    return ran && !queuing.failure
  }

  async #queue(plan: TripPlan): Promise<Message | undefined> {
    let failed = 0
    const isStillThem = viewer.asking()
    for (const [done, { candidate, preset }] of plan.picks.entries()) {
      this.progress = { plan, done }
      try {
        // Caught below and counted like a failed download. If the profile changes while the first
        // of three picks is under way, the other two are not requested and `n` becomes 2.
        if (!isStillThem()) throw new GoneError()
        await offline.download(candidate.card, preset, this.#aimed.target)
      } catch (error) {
        // A 422 ends the loop: later picks are not tried, and its message replaces the count.
        // Other errors only add to the count.
        if (error instanceof ApiError && error.status === 422) {
          await ensureServerTexts()
          return messageOr(error.messageKey, 'offline.trip.quota', error.params)
        }
        failed++
      }
    }
    return failed > 0 ? { key: 'offline.trip.partial', params: { n: failed } } : undefined
  }

  #plan(): TripPlan | undefined {
    if (!this.sources.value) return
    const { rows, next, holdings, video, audio } = this.sources.value
    const { episodes, budget = 0, preset = '' } = this
    const rules = holdings?.rules ?? offline.rules
    const keepOf = (seriesId: string) => rules.find(({ series_id }) => series_id === seriesId)?.keep
    // Typed hours may be empty or no number: '' and 'abc' both become 0, while '12' becomes 12.
    return planTrip({
      hours: this.hours === 'custom' ? Number(this.otherHours) || 0 : this.hours,
      budget,
      candidates: tripCandidates(rows, this.groups, next),
      limitOf: (seriesId) => (episodes === 'auto' ? ruleLimit(keepOf(seriesId)) : episodes),
      video: { ...video, preferred: preset },
      audio,
      leftOut: new Set(holdings?.itemIds ?? heldHere()),
    })
  }
}
