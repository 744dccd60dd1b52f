import { ApiError } from '#core/api/errors.ts'
import { viewer } from '#core/app/viewer.svelte.ts'
import { hub } from '#core/hub/hub.svelte.ts'
import { createLibraryApi } from '#library/api/library.ts'
import { finite, type Handoff, type HandoffReason, readHandoff } from '../messages.ts'
import { isBusyHere, leavePlayer, localHandoff, resumeHere } from './here.svelte.ts'
import { OFFER_S } from './outgoing.svelte.ts'
import { remoteDevices } from './remote-devices.svelte.ts'
import { startHandoff } from './start-handoff.ts'

/** The answer needs time to arrive before the sender gives up. */
const MARGIN_S = 2
const START_MIN_MS = 1000
const START_MAX_MS = 20_000

/** Another device wants its playback to go on here. */
export interface IncomingOffer {
  from: string
  id: string
  handoff: Handoff
  /** The name of what is offered; empty until it is known. */
  title: string
  /** Something here would give way to it. */
  replaces: boolean
  /** When it runs out, in the time of `performance.now()`. */
  until: number
}

function answer({ from, id }: IncomingOffer, reason?: HandoffReason): void {
  const data = { target_device_id: from, offer_id: id, accepted: !reason, ...(reason && { reason }) }
  hub.send({ type: 'handoff.result', data })
}

/** Nothing for a title that this profile may not open. */
const readTitle = (id: string): Promise<string | undefined> =>
  createLibraryApi()
    .item(id)
    .then(
      ({ name }) => name,
      (error) => (error instanceof ApiError && error.status === 404 ? undefined : ''),
    )

/** Playback that comes here from another device. */
class Incoming {
  #offer = $state.raw<IncomingOffer>()
  /** It is looked at, or starts. */
  #underWay: IncomingOffer | undefined

  /** The one that waits for somebody's answer. */
  get offer(): IncomingOffer | undefined {
    return this.#offer
  }

  receive({ from_device_id: from, offer_id: id, valid_for_s, handoff: given }: Record<string, unknown>): void {
    const handoff = readHandoff(given)
    if (typeof from !== 'string' || typeof id !== 'string' || !handoff) return
    const leftMs = Math.max(0, (finite(valid_for_s) ?? OFFER_S) - MARGIN_S) * 1000
    const until = performance.now() + leftMs
    const offer: IncomingOffer = { from, id, handoff, title: '', replaces: isBusyHere(), until }
    if (viewer.known === 'account') {
      // It would wait for whoever is chosen next, and begin in their name.
      answer(offer, 'failed')
    } else if (this.#offer || this.#underWay) {
      answer(offer, 'busy')
    } else if (!offer.replaces && navigator.userActivation?.hasBeenActive) {
      // Browsers let media sound only on a page that somebody has used.
      void this.#start(offer)
    } else void this.#ask(offer)
  }

  /** A yes to a title that cannot start here would only end what plays. */
  async #ask(offer: IncomingOffer): Promise<void> {
    this.#underWay = offer
    const title = await readTitle(offer.handoff.item_id)
    if (this.#underWay !== offer) return
    this.#underWay = undefined
    if (title === undefined) return answer(offer, 'failed')
    const leftMs = offer.until - performance.now()
    if (leftMs <= 0) return
    const asked = { ...offer, title }
    this.#offer = asked
    setTimeout(() => {
      if (this.#offer === asked) this.#offer = undefined
    }, leftMs)
  }

  accept(): void {
    const offer = this.#offer
    this.#offer = undefined
    if (offer && performance.now() < offer.until) void this.#start(offer)
  }

  decline(): void {
    const offer = this.#offer
    this.#offer = undefined
    if (offer) answer(offer, 'declined')
  }

  async #start(offer: IncomingOffer): Promise<void> {
    this.#underWay = offer
    const { from, handoff, until } = offer
    const before = localHandoff()
    const limitMs = Math.min(START_MAX_MS, Math.max(START_MIN_MS, until - performance.now()))
    const reason = await startHandoff(handoff, remoteDevices.sharesProfile(from), limitMs).catch(
      (error): HandoffReason => {
        console.error('handoff: could not start', error)
        return 'failed'
      },
    )
    if (this.#underWay !== offer) return
    this.#underWay = undefined
    answer(offer, reason)
    if (!reason) return
    // The film that gave way comes back.
    if (before?.handoff.media === 'video') await resumeHere(before).catch(console.error)
    leavePlayer(handoff.item_id)
  }

  reset(): void {
    this.#underWay = this.#offer = undefined
  }
}

export const incoming = new Incoming()
