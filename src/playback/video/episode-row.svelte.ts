import type { PlaybackSnapshot } from '../engine/playback.ts'
import type { EpisodeNeighbour } from './neighbours.ts'
import { LAST_S, NextCard } from './next-card.ts'
import { playerPrefs } from './prefs.svelte.ts'

export const COUNTDOWN_S = 10
/** So many episodes follow by themselves before somebody has to say that they are there. */
export const UNATTENDED = 3
/** Credits that come sooner after a start are not believed. */
const SOON_MS = 60_000

export interface NextCardState {
  up: boolean
  atBoundary: boolean
  /** Seconds of the countdown; 0 without one. */
  remaining: number
  /** The question whether anybody watches is in its place. */
  still: boolean
}

/** The player of the open episode. */
interface EpisodePlayer {
  snap(): PlaybackSnapshot | undefined
  play(): void
  pause(): void
  /** Takes it to another episode. */
  go(itemId: string): void
}

/** How the next title is reached from the open one. */
interface Move {
  to: string
  auto: boolean
  suspicious: boolean
}

const NO_CARD: NextCardState = { up: false, atBoundary: false, remaining: 0, still: false }

/** The episodes around the open one, and when the next follows by itself. */
export class EpisodeRow {
  next = $state.raw<EpisodeNeighbour>()
  previous = $state.raw<EpisodeNeighbour>()
  card = $state.raw(NO_CARD)

  #player: EpisodePlayer
  /** Titles in a row that nobody asked for. */
  #chain = 0
  #move: Move | undefined
  /** Reached by an advance that looked wrong: the next one waits for somebody. */
  #guarded = false
  #openedAt = 0
  #nextCard = this.#newCard()

  constructor(player: EpisodePlayer) {
    this.#player = player
  }

  /** A title opens; answers whether an episode led there. */
  open(itemId: string): boolean {
    const move = this.#move?.to === itemId ? this.#move : undefined
    this.#move = undefined
    this.#chain = move?.auto ? this.#chain + 1 : 0
    this.#guarded = move?.suspicious === true
    this.#openedAt = performance.now()
    this.clear()
    return move !== undefined
  }

  /** Nothing is known of what surrounds the title. */
  clear(): void {
    this.next = this.previous = undefined
    this.#resetCard()
  }

  found({ next, previous }: Pick<EpisodeRow, 'next' | 'previous'>): void {
    this.next = next
    this.previous = previous
    this.sync()
  }

  // Going on

  /** To the next episode; `auto` when the countdown ran out and nobody asked. */
  advance(auto: boolean): void {
    if (this.next) this.#go({ to: this.next.id, auto, suspicious: auto && this.#isSuspicious() })
  }

  goPrevious(): void {
    if (this.previous) this.#go({ to: this.previous.id, auto: false, suspicious: false })
  }

  #go(move: Move): void {
    this.#move = move
    this.#player.go(move.to)
  }

  /** Wrong markers could race through a whole series. */
  #isSuspicious(): boolean {
    const { status, position = 0, duration = 0 } = this.#player.snap() ?? {}
    const nearEnd = status === 'ended' || (duration > 0 && position >= duration - LAST_S)
    return !nearEnd && performance.now() - this.#openedAt < SOON_MS
  }

  // Whoever watches

  /** Somebody is there. */
  touched(): void {
    this.#chain = 0
  }

  stillWatching(): void {
    this.touched()
    // Playing on would start an ended episode over.
    if (this.#player.snap()?.status === 'ended') this.advance(false)
    else {
      this.#resetCard()
      this.#player.play()
      this.sync()
    }
  }

  cancelNext(): void {
    this.#nextCard.cancel()
    this.sync()
  }

  // The card

  #newCard(): NextCard {
    const { autoNext, creditsLead } = playerPrefs
    return new NextCard({ countdownS: COUNTDOWN_S, autoplay: autoNext && !this.#guarded, leadS: creditsLead })
  }

  #resetCard(): void {
    this.#nextCard = this.#newCard()
    this.card = NO_CARD
  }

  /** The picture has moved, or something was found out. */
  sync(): void {
    const snap = this.#player.snap()
    if (!snap || !this.next) {
      this.card = NO_CARD
      return
    }
    const card = this.#nextCard
    const up = card.update({
      position: snap.position,
      duration: snap.duration,
      markers: snap.plan?.markers ?? [],
      ended: snap.status === 'ended',
      played: snap.played,
      seasonOffsetS: snap.plan?.season_credits_offset_s,
    })
    const asked = this.card.still
    // On the way to an answer people touch the player; only playing on makes the question needless.
    const open = this.#chain >= UNATTENDED || (asked && snap.status !== 'playing')
    const still = up && card.remaining > 0 && open
    const { atBoundary } = card
    this.card = up ? { up, atBoundary, remaining: still ? 0 : card.remaining, still } : NO_CARD
    if (still && !asked) this.#player.pause()
  }

  /** Each second: the countdown stands still while the picture does. */
  tick(): void {
    const { status } = this.#player.snap() ?? {}
    if (!this.card.still && (status === 'playing' || status === 'ended') && this.#nextCard.tick()) this.advance(true)
    this.sync()
  }
}
