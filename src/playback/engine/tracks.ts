import { languageName } from '#core/ui/text.ts'
import type { PlanSubtitleTrack, PlaybackPlan } from '../records.ts'
import { rememberedTracks, type TrackChoice } from './plan.ts'
import type { Log, PlaybackEnv, PlaybackSnapshot } from './playback.ts'
import { Sidecars } from './sidecars.ts'

type TrackView = Pick<
  PlaybackSnapshot,
  'audioIndex' | 'subtitleIndex' | 'secondaryIndex' | 'cues' | 'secondaryCues' | 'subtitleStatus'
>

const subtitleOf = (plan: PlaybackPlan, index: number) => plan.subtitle_tracks.find((track) => track.index === index)

const isSidecar = (plan: PlaybackPlan, index: number) => subtitleOf(plan, index)?.delivery === 'sidecar'

/** The viewer's tracks: what the next plan is asked for, and which subtitles are shown now. */
export class Tracks {
  choice: TrackChoice = {}
  /** What the profile prefers for subtitles, the first one most. */
  languages: readonly string[] = []
  /** The main subtitle first. The second one is always a file that is drawn here. */
  #shown: number[] = []
  #sidecars: Sidecars
  #env: PlaybackEnv
  #log: Log
  #remembering: Promise<unknown> = Promise.resolve()

  constructor(env: PlaybackEnv, log: Log, onChange: () => void) {
    this.#env = env
    this.#log = log
    this.#sidecars = new Sidecars({
      read: (url, signal) => env.fetchText(env.mediaUrl(url), signal),
      onEnd: onChange,
      onFailure: (index, error) => log('subtitle-failed', { index, message: String(error) }),
    })
  }

  /** Takes over what a new plan plays; its files have new addresses. */
  follow(plan: PlaybackPlan): void {
    const subtitles = this.#inOrder(plan.subtitle_tracks.filter(({ selected }) => selected))
    this.#shown = subtitles.map(({ index }) => index)
    this.choice = {
      audioIndex: plan.audio_tracks.find(({ selected }) => selected)?.index,
      subtitleIndexes: this.#shown,
    }
    this.#sidecars.clear()
    this.#sidecars.show(subtitles)
  }

  /** A plan says which subtitles show, but not which of them is the main one. */
  #inOrder(tracks: PlanSubtitleTrack[]): PlanSubtitleTrack[] {
    const { subtitleIndexes: chosen } = this.choice
    const rank = ({ index, language, delivery }: PlanSubtitleTrack) => {
      // Only a file can be the second one.
      if (delivery !== 'sidecar') return -1
      const name = languageName(language ?? '', 'en')
      const place = chosen
        ? chosen.indexOf(index)
        : // `eng` is `en`, too.
          this.languages.findIndex((each) => languageName(each, 'en') === name)
      return place < 0 ? Number.MAX_SAFE_INTEGER : place
    }
    return tracks.sort((a, b) => rank(a) - rank(b))
  }

  /** The subtitles with another main one; the second one stays when it can. */
  withPrimary(plan: PlaybackPlan, index: number | null): number[] | undefined {
    if (index === null) return []
    if (!subtitleOf(plan, index)) return
    const second = this.#shown[1]
    return second !== undefined && second !== index && isSidecar(plan, second) ? [index, second] : [index]
  }

  withSecondary(plan: PlaybackPlan, index: number | null): number[] | undefined {
    const [primary] = this.#shown
    if (primary === undefined || index === primary) return
    if (index === null) return [primary]
    return isSidecar(plan, index) ? [primary, index] : undefined
  }

  /** False when the picture itself has to change, which takes a new plan. */
  chooseSubtitles(plan: PlaybackPlan, indexes: number[]): boolean {
    this.choice.subtitleIndexes = indexes
    const tracks = indexes.flatMap((index): PlanSubtitleTrack | [] => subtitleOf(plan, index) ?? [])
    const burned = plan.subtitle_tracks.filter(({ delivery, selected }) => delivery === 'burned' && selected)
    const toBurn = tracks.filter(({ delivery }) => delivery !== 'sidecar')
    if (toBurn.length !== burned.length || toBurn.some((track) => !burned.includes(track))) return false
    this.#shown = indexes
    this.#sidecars.show(tracks)
    return true
  }

  isShown(indexes: number[]): boolean {
    return indexes.join() === this.#shown.join()
  }

  /** Writes leave one by one, so that the latest choice is the one that stays. */
  remember(itemId: string, plan: PlaybackPlan): void {
    const { subtitleIndexes = this.#shown, audioIndex } = this.choice
    const tracks = rememberedTracks(plan, subtitleIndexes, audioIndex)
    this.#remembering = this.#remembering
      .then(() => this.#env.api.remember?.(itemId, tracks))
      .catch((error) => this.#log('remember-failed', { message: String(error) }))
  }

  retryFailed(plan: PlaybackPlan): void {
    this.#sidecars.retry(plan.subtitle_tracks)
  }

  clear(): void {
    this.#sidecars.clear()
  }

  nextChange(position: number): number {
    return this.#sidecars.nextChange(this.#shown, position)
  }

  at(position: number): TrackView {
    const [primary, secondary] = this.#shown
    return {
      audioIndex: this.choice.audioIndex,
      subtitleIndex: primary ?? null,
      secondaryIndex: secondary ?? null,
      cues: this.#sidecars.cues(primary, position),
      secondaryCues: this.#sidecars.cues(secondary, position),
      subtitleStatus: this.#sidecars.status(this.#shown),
    }
  }
}
