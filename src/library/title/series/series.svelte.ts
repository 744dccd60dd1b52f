import { ApiError } from '../../../core/api/client.ts'
import { offline } from '../../../offline/offline.svelte.ts'
import { forgetWatchedOverride, setWatchedOverride } from '../../actions/overrides.svelte.ts'
import { libraryApi } from '../../api/library.ts'
import type { LibraryItem } from '../../records.ts'
import type { Title } from '../title.svelte.ts'
import { markListWatched } from './episodes.ts'
import { readSeasons, type SeasonEpisodes } from './seasons.ts'
import { watchedQueue } from './watched-queue.ts'

/** The store that sends marks once there is a connection again. */
const canKeepMarks = () => offline.supported && offline.status !== 'unavailable'

/** The seasons and episodes on the page of a series, and their watched marks. */
export class Series {
  seasons = $state.raw<SeasonEpisodes[]>([])
  status = $state<'loading' | 'ready' | 'error' | 'retrying'>('loading')
  /** The last mark was not saved. */
  markFailed = $state(false)
  #chosen = $state<string>()

  #title: Title
  #id: string
  #episodes = $derived(this.seasons.flatMap(({ episodes }) => episodes))
  /** The episode that the server says comes next. */
  next = $derived(this.#episodes.find(({ id }) => id === this.#title.item?.next_episode_id))
  upNext = $derived(this.next ?? this.#episodes[0])
  /** The next episode, if it was begun. */
  continuing = $derived(this.next?.watch?.position_s ? this.next : undefined)
  season = $derived(this.seasons.find(({ card }) => card.id === this.#chosen) ?? this.seasons[0])
  allWatched = $derived(this.season?.episodes.every(({ watch }) => watch?.watched) ?? false)

  /** Answers to an older reading are dropped. */
  #turn = 0
  #marks = 0
  #inFlight = 0
  /** A mark that the server refused still shows. */
  #astray = false
  #enqueue = watchedQueue((id, watched) => this.#send(id, watched))

  constructor(title: Title) {
    this.#title = title
    this.#id = title.item?.id ?? ''
  }

  close(): void {
    this.#turn++
  }

  choose(season: SeasonEpisodes): void {
    this.#chosen = season.card.id
  }

  /** Reads the seasons. Those on the screen stay until the new ones are there. False when a newer reading took over. */
  async load(): Promise<boolean> {
    const turn = ++this.#turn
    this.status = 'loading'
    await this.#read(turn)
    return turn === this.#turn
  }

  async retry(): Promise<void> {
    if (this.status !== 'error') return
    this.status = 'retrying'
    await this.#read(this.#turn)
  }

  async #read(turn: number): Promise<void> {
    try {
      const seasons = await readSeasons(this.#id)
      if (turn !== this.#turn) return
      this.seasons = seasons
      if (!seasons.some(({ card }) => card.id === this.#chosen)) {
        this.#chosen = seasons.find(({ episodes }) => episodes.some(({ id }) => id === this.upNext?.id))?.card.id
      }
      this.status = 'ready'
    } catch {
      if (turn === this.#turn) this.status = 'error'
    }
  }

  /** Marks a whole season, or one of its episodes. It shows at once; what the server says then holds. */
  async mark(season: SeasonEpisodes, watched: boolean, episode?: LibraryItem): Promise<void> {
    const turn = this.#turn
    this.#marks++
    this.#inFlight++
    this.markFailed = false
    this.seasons = this.seasons.map((each) => {
      if (each.card.id !== season.card.id) return each
      const marked = markListWatched(each.episodes, watched)
      const episodes = episode
        ? each.episodes.map((old, i) => (old.id === episode.id ? (marked[i] ?? old) : old))
        : marked
      return { ...each, episodes }
    })
    try {
      await this.#enqueue((episode ?? season.card).id, watched)
    } catch {
      this.#astray = true
      this.markFailed = true
    }
    this.#inFlight--
    if (turn === this.#turn && this.#inFlight === 0) await this.#reconcile()
  }

  async #send(id: string, watched: boolean): Promise<void> {
    const episode = this.#episodes.some((each) => each.id === id)
    const api = libraryApi()
    try {
      await (watched ? api.markWatched(id) : api.markUnwatched(id))
    } catch (error) {
      const unanswered = error instanceof ApiError && error.status === 0
      if (!unanswered || !episode || !canKeepMarks()) throw error
      return offline.queue({ kind: watched ? 'watched' : 'unwatched', itemId: id })
    }
    this.#noteMark(id, watched)
  }

  /** Cards and menus elsewhere follow, also where an older mark of the whole says otherwise. */
  #noteMark(id: string, watched: boolean): void {
    const season = this.seasons.find(({ card, episodes }) => card.id === id || episodes.some((each) => each.id === id))
    forgetWatchedOverride(this.#id)
    if (season) forgetWatchedOverride(season.card.id)
    for (const each of season?.card.id === id ? season.episodes : []) setWatchedOverride(each.id, watched)
    setWatchedOverride(id, watched)
  }

  /** Once no mark is on its way, the server's word replaces what the marks assumed. */
  async #reconcile(): Promise<void> {
    const [turn, marks, astray] = [this.#turn, this.#marks, this.#astray]
    try {
      const [item, seasons] = await Promise.all([
        libraryApi().item(this.#id),
        astray ? readSeasons(this.#id) : undefined,
      ])
      if (turn !== this.#turn || marks !== this.#marks) return
      this.#title.update(item)
      if (!seasons) return
      this.seasons = seasons
      this.#astray = false
    } catch {
      // The next mark tries again.
    }
  }

  /** A season that was missing has arrived. */
  async refresh(): Promise<void> {
    if (this.status !== 'ready') return
    const [turn, marks] = [this.#turn, this.#marks]
    try {
      const seasons = await readSeasons(this.#id)
      if (turn === this.#turn && marks === this.#marks && this.#inFlight === 0) this.seasons = seasons
    } catch {
      // It shows when the page is opened again.
    }
  }
}
