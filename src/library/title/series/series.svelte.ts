import { ApiError } from '#core/api/client.ts'
import { connectivity } from '#core/app/connectivity.svelte.ts'
import { openVideo } from '#core/app/video.svelte.ts'
import { GoneError, viewer } from '#core/app/viewer.svelte.ts'
import { withDeadline } from '#core/plain/deadline.ts'
import { playPath } from '#core/ui/text.ts'
import { offline } from '#offline/offline.svelte.ts'
import { FRESH_MS } from '#playback/told-place.ts'
import { markWatched } from '../../actions/overrides.svelte.ts'
import { createLibraryApi } from '../../api/library.ts'
import { readSeasons, type SeasonEpisodes } from '../../api/seasons.ts'
import type { LibraryItem } from '../../records.ts'
import type { Title } from '../title.svelte.ts'
import { markListWatched, watchedOn } from './episodes.ts'
import { watchedQueue } from './watched-queue.ts'

/** Whoever presses "Watch" waits no longer to learn which episode is next. */
const PATIENCE_MS = 5000

/** The store that sends marks once there is a connection again. */
const canKeepMarks = () => offline.supported && offline.status !== 'unavailable'

export interface LeftSeries {
  seasons: SeasonEpisodes[]
  chosen: string | undefined
}

/** The seasons and episodes on the page of a series, and their watched marks. */
export class Series {
  seasons = $state.raw<SeasonEpisodes[]>([])
  status = $state<'loading' | 'ready' | 'error' | 'retrying'>('loading')
  /** The last mark was not saved. */
  markError = $state(false)
  #chosen = $state<string>()

  #title: Title
  #id: string
  /** Whose marks these are. */
  #profile = viewer.profile
  #isStillThem = viewer.asking()
  #episodes = $derived(this.seasons.flatMap(({ episodes }) => episodes))
  /** The episode that the server says comes next. */
  next = $derived(this.#episodes.find(({ id }) => id === this.#title.item?.next_episode_id))
  upNext = $derived(this.next ?? this.#episodes[0])
  /** The next episode, if it was begun. */
  continuing = $derived(this.next?.watch?.position_s ? this.next : undefined)
  /** Where "Watch" leads. */
  watchPath = $derived.by(() => {
    const { next, upNext } = this
    if (!upNext) return
    // Who is in the middle of it goes on, also while the server has yet to name it as the next one.
    const isOver = !next && this.#title.readAt > openVideo.leftAt && upNext.id !== openVideo.itemId
    return playPath(upNext.id) + (isOver && upNext.watch?.position_s ? '?t=0' : '')
  })
  season = $derived(this.seasons.find(({ card }) => card.id === this.#chosen) ?? this.seasons[0])
  allWatched = $derived(this.season?.episodes.every(({ watch }) => watch?.watched) ?? false)

  /** Answers to an older reading are dropped. */
  #generation = 0
  /** By the clock: a device may have slept since. */
  #readAt = 0
  #refreshing: Promise<void> | undefined
  #markSeq = 0
  #inFlight = 0
  /** Ends when every mark so far has been answered. */
  #marksSent: Promise<unknown> | undefined
  /** A mark that the server refused still shows. */
  #markFailed = false
  #enqueue = watchedQueue((id, watched) => this.#send(id, watched))

  constructor(title: Title, left?: LeftSeries) {
    this.#title = title
    this.#id = title.item?.id ?? ''
    if (!left) return
    this.seasons = left.seasons
    this.#chosen = left.chosen
  }

  /** What brings the page back as it is now. */
  get left(): LeftSeries | undefined {
    return this.seasons.length > 0 ? { seasons: this.seasons, chosen: this.season?.card.id } : undefined
  }

  close(): void {
    this.#generation++
  }

  choose(season: SeasonEpisodes): void {
    this.#chosen = season.card.id
  }

  /** For whoever has watched on since `left`: chooses the season in which they go on, and answers the episode. */
  goOn(left: LeftSeries): LibraryItem | undefined {
    const before = left.seasons.flatMap(({ episodes }) => episodes)
    const next = watchedOn(before, this.#episodes)
    const season = this.seasons.find(({ episodes }) => episodes.some(({ id }) => id === next?.id))
    if (season) this.choose(season)
    return next
  }

  /** Reads the seasons. Those on the screen stay until the new ones are there, and when none come. False when a newer reading took over. */
  async load(): Promise<boolean> {
    const generation = ++this.#generation
    this.#readAt = Date.now()
    this.status = 'loading'
    await this.#read(generation)
    return generation === this.#generation
  }

  async retry(): Promise<void> {
    if (this.status !== 'error') return
    this.status = 'retrying'
    await this.#read(this.#generation)
  }

  async #read(generation: number): Promise<void> {
    try {
      const markSeq = this.#markSeq
      if (this.#inFlight > 0) await this.#marksSent
      const seasons = await readSeasons(this.#id)
      if (generation !== this.#generation) return
      // The answer may be older than a mark made meanwhile.
      if (markSeq !== this.#markSeq) return this.#read(generation)
      this.seasons = seasons
      if (!seasons.some(({ card }) => card.id === this.#chosen)) {
        this.#chosen = seasons.find(({ episodes }) => episodes.some(({ id }) => id === this.upNext?.id))?.card.id
      }
      this.status = 'ready'
    } catch {
      if (generation === this.#generation) this.status = this.seasons.length > 0 ? 'ready' : 'error'
    }
  }

  /** Marks a whole season, or one of its episodes. It shows at once; what the server says then holds. */
  async mark(season: SeasonEpisodes, watched: boolean, episode?: LibraryItem): Promise<void> {
    const generation = this.#generation
    this.#markSeq++
    this.#inFlight++
    this.markError = false
    this.seasons = this.seasons.map((each) => {
      if (each.card.id !== season.card.id) return each
      const marked = markListWatched(each.episodes, watched)
      const episodes = episode
        ? each.episodes.map((old, i) => (old.id === episode.id ? (marked[i] ?? old) : old))
        : marked
      return { ...each, episodes }
    })
    const sending = this.#enqueue((episode ?? season.card).id, watched)
    this.#marksSent = Promise.allSettled([this.#marksSent, sending])
    try {
      await sending
    } catch {
      this.#markFailed = true
      this.markError = true
    }
    this.#inFlight--
    if (generation === this.#generation && this.#inFlight === 0) await this.#reconcile()
  }

  async #send(id: string, watched: boolean): Promise<void> {
    /** Only an episode has one. */
    const season = this.seasons.find(({ episodes }) => episodes.some((episode) => episode.id === id))
    try {
      if (!this.#isStillThem()) throw new GoneError()
      await markWatched(id, watched, [this.#id, season?.card.id])
    } catch (error) {
      const isRefused = error instanceof ApiError && error.status > 0
      if (isRefused || !season || !canKeepMarks()) throw error
      offline.queue({ kind: watched ? 'watched' : 'unwatched', itemId: id }, this.#profile)
    }
  }

  /** Once no mark is on its way, the server's word replaces what the marks assumed. */
  async #reconcile(): Promise<void> {
    const [generation, markSeq, markFailed] = [this.#generation, this.#markSeq, this.#markFailed]
    try {
      const [item, seasons] = await Promise.all([
        createLibraryApi().item(this.#id),
        markFailed ? readSeasons(this.#id) : undefined,
      ])
      if (generation !== this.#generation || markSeq !== this.#markSeq) return
      this.#title.update(item)
      if (!seasons) return
      this.seasons = seasons
      this.#markFailed = false
    } catch {
      // The next mark tries again.
    }
  }

  /** A season that was missing has arrived, or somebody may have watched on elsewhere. */
  refresh(): Promise<void> {
    this.#readAt = Date.now()
    const refreshing = this.#refresh().finally(() => {
      if (this.#refreshing === refreshing) this.#refreshing = undefined
    })
    this.#refreshing = refreshing
    return refreshing
  }

  /** A TV never hides its page, so there a press after a long time says that somebody is back. */
  refreshOld(): void {
    if (Date.now() - this.#readAt >= FRESH_MS) void this.refresh()
  }

  /**
   * What a press on "Watch" has to wait for, since another episode may be next by now. Without the server there is
   * nothing to wait for, and the episode that is known may be on this device.
   */
  untilFresh(): Promise<void> | undefined {
    this.refreshOld()
    const refreshing = this.#refreshing
    return refreshing && connectivity.online ? withDeadline(() => refreshing, PATIENCE_MS).catch(() => {}) : undefined
  }

  async #refresh(): Promise<void> {
    if (this.status !== 'ready') return
    const [generation, markSeq] = [this.#generation, this.#markSeq]
    try {
      const [item, seasons] = await Promise.all([createLibraryApi().item(this.#id), readSeasons(this.#id)])
      if (generation !== this.#generation || markSeq !== this.#markSeq || this.#inFlight > 0) return
      this.#title.update(item)
      this.seasons = seasons
    } catch {
      // The next press asks again.
      this.#readAt = 0
    }
  }
}
