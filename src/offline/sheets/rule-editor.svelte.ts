/*
 * Backs the editing of one series' rule on a chosen device. `aim` empties the form and passes the
 * device to `Aimed`, which was given `#read` to fetch the episodes, the present rule and the
 * presets on offer. The preset and the estimate are derived from that reading and the draft.
 * Saving and removing go through `offline` for the same device.
 */
import type { Device } from '#accounts/records.ts'
import { ApiError } from '#core/api/client.ts'
import { Attempt } from '#core/ui/attempt.svelte.ts'
import { Draft } from '#core/ui/draft.svelte.ts'
import { createLibraryApi } from '#library/api/library.ts'
import { readSeasons, type SeasonEpisodes, sortSeasons } from '#library/api/seasons.ts'
import { Aimed, freeOn, presetsFor } from '../aimed.svelte.ts'
import { offlineApi } from '../api.ts'
import { offline } from '../offline.svelte.ts'
import { choosePreset } from '../presets.ts'
import type { OfflineRule, RuleSettings } from '../records.ts'
import { ruleEpisodes, ruleEstimate, upcomingEpisodes } from './rule-estimate.ts'

/** A series, with as much as the caller knows of it already. */
export interface RuleSubject {
  seriesId: string
  /** This device's. */
  rule?: OfflineRule | undefined
  seasons?: readonly SeasonEpisodes[] | undefined
  /** Counts only together with the seasons. */
  nextEpisodeId?: string | undefined
}

const NOT_SAVED = { key: 'offline.rule.sheet.failed' }

/**
 * Reduces a rule to what the user can choose, and fills in for a missing one: 3 episodes, Wi-Fi
 * only, watched ones deleted.
 */
const settingsOf = ({
  keep = '3',
  preset = '',
  wifi_only = true,
  delete_watched = true,
}: Partial<OfflineRule> = {}) => ({
  keep,
  preset,
  wifi_only,
  delete_watched,
})
const newDraft = () => new Draft<OfflineRule | undefined, RuleSettings>(undefined, settingsOf)

async function readEpisodes({ seriesId, seasons, nextEpisodeId }: RuleSubject) {
  // An empty list counts as none: then both the seasons and the next episode are fetched, and the
  // caller's `nextEpisodeId` is ignored.
  const [next, list] = seasons?.length
    ? [nextEpisodeId, seasons]
    : await Promise.all([
        createLibraryApi()
          .item(seriesId)
          .then((series) => series.next_episode_id),
        readSeasons(seriesId),
      ])
  const all = ruleEpisodes(sortSeasons(list))
  return { all, upcoming: upcomingEpisodes(all, next) }
}

/**
 * Another device's rule is always asked of the server. For this device the caller's rule wins;
 * otherwise the rules must be loaded before `ruleFor` can find one.
 */
async function readRule({ seriesId, rule }: RuleSubject, target: Device | undefined) {
  if (target) return (await offlineApi().rules(target.id)).items.find(({ series_id }) => series_id === seriesId)
  if (rule) return rule
  await offline.loadRules()
  return offline.ruleFor(seriesId)
}

/** The rule of one series on one device. Edits are dropped when another device is chosen. */
export class RuleEditor {
  /** As the device has it now; it can be removed even when no presets are to be had. */
  rule = $state.raw<OfflineRule>()
  readonly #aimed = new Aimed((target, signal) => this.#read(target, signal))
  readonly options = this.#aimed.reading
  readonly saving = new Attempt(() => NOT_SAVED)

  #draft = $state.raw(newDraft())
  /**
   * What will really be used: a drafted preset that is not offered gives way to the server's
   * proposal, then to the first offered. It is undefined until there is an offer.
   */
  readonly preset = $derived(choosePreset(this.options.value?.offer, this.settings.preset))

  readonly estimate = $derived.by(() => {
    const { value } = this.options
    return value && this.preset ? ruleEstimate(value.upcoming, this.settings.keep, this.preset, value.offer) : undefined
  })

  readonly #subject: RuleSubject
  /**
   * Kept across devices, as the episodes belong to the series. A failed read leaves it unset, so
   * the next one tries again.
   */
  #episodes: Awaited<ReturnType<typeof readEpisodes>> | undefined

  constructor(subject: RuleSubject) {
    this.#subject = subject
  }

  get settings(): RuleSettings {
    return this.#draft.form
  }

  aim(target?: Device): Promise<void> {
    this.saving.clear()
    this.rule = undefined
    this.#draft = newDraft()
    return this.#aimed.aim(target)
  }

  async save(): Promise<boolean> {
    if (!this.preset) return false
    // Saves the preset in effect, which may differ from the one in the draft.
    const settings = { ...this.settings, preset: this.preset }
    return this.saving.run(
      () => offline.putRule(this.#subject.seriesId, settings, this.#aimed.target),
      (error) =>
        error instanceof ApiError && error.status === 404 ? { key: 'offline.rule.sheet.missing' } : NOT_SAVED,
    )
  }

  remove(): Promise<boolean> {
    return this.saving.run(() => offline.removeRule(this.#subject.seriesId, this.#aimed.target))
  }

  async #read(target: Device | undefined, signal: AbortSignal) {
    this.#episodes ??= await readEpisodes(this.#subject)
    const { all, upcoming } = this.#episodes
    const rule = await readRule(this.#subject, target)
    // A read that was aborted meanwhile must not put its device's rule into the form of the next.
    // The rule is set before the presets are fetched, so it stays available if they fail.
    if (!signal.aborted) {
      this.rule = rule
      this.#draft.follow(rule)
    }
    // Presets are asked for a single item: the first upcoming episode, else the first of all, else
    // the series itself. With everything watched and nothing upcoming, that is `all[0]`.
    const sample = upcoming[0]?.id ?? all[0]?.id ?? this.#subject.seriesId
    return { upcoming, offer: await presetsFor(sample, target, await freeOn(target)) }
  }
}
