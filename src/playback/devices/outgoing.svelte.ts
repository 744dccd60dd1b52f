import { hub } from '#core/hub/hub.svelte.ts'
import { type Handoff, type HandoffReason, handoffReason, refusalReason } from '../messages.ts'
import type { HandoffChoice } from '../records.ts'
import { type LocalPlayback, leavePlayer, localHandoff, resumeHere, stopHere } from './here.svelte.ts'
import { messageId } from './ids.ts'

export const OFFER_S = 30

/** The last hand-off from this page. */
export interface OutgoingHandoff {
  target: string
  status: 'waiting' | 'sent' | 'failed'
  reason?: HandoffReason
}

/** No outcome: nobody is signed in here any more. */
type Outcome = 'accepted' | HandoffReason | undefined

interface Offer {
  target: string
  settle(outcome?: Outcome): void
}

/** Playback that moves from here to another device. */
class Outgoing {
  #last = $state.raw<OutgoingHandoff>()
  /** Those that wait for an answer, by id. */
  #offers = new Map<string, Offer>()

  get last(): OutgoingHandoff | undefined {
    return this.#last
  }

  /** What comes of the last one is not shown any more. */
  forget(): void {
    this.#last = undefined
  }

  /**
   * Offers another device to go on with what plays here or, when nothing does or `instead` says so, with a chosen
   * title. True when the device has taken it.
   */
  async send(target: string, chosen?: HandoffChoice, instead = false): Promise<boolean> {
    const here = instead ? undefined : localHandoff()
    const handoff: Handoff | undefined =
      here?.handoff ?? (chosen && { item_id: chosen.id, media: 'video', position_s: chosen.position })
    if (!handoff) {
      this.#last = { target, status: 'failed', reason: 'nothing' }
      return false
    }
    const own: OutgoingHandoff = { target, status: 'waiting' }
    this.#last = own
    const outcome = await this.#offer(target, handoff, here)
    if (!outcome) return false
    const accepted = outcome === 'accepted'
    if (this.#last === own) {
      this.#last = accepted ? { target, status: 'sent' } : { target, status: 'failed', reason: outcome }
    }
    if (here && accepted) leavePlayer(handoff.item_id)
    else if (here) await resumeHere(here).catch((error) => console.error('handoff: could not resume', error))
    return accepted
  }

  async #offer(target: string, handoff: Handoff, here: LocalPlayback | undefined): Promise<Outcome> {
    const id = messageId('o')
    let timer: ReturnType<typeof setTimeout> | undefined
    const outcome = new Promise<Outcome>((resolve) => {
      const settle = (result: Outcome) => {
        clearTimeout(timer)
        this.#offers.delete(id)
        resolve(result)
      }
      this.#offers.set(id, { target, settle })
    })
    if (here) await stopHere(here).catch((error) => console.error('handoff: could not stop', error))
    const offer = this.#offers.get(id)
    if (!offer) return outcome
    const data = { target_device_id: target, offer_id: id, handoff, valid_for_s: OFFER_S }
    if (hub.send({ type: 'handoff.offer', id, data })) timer = setTimeout(offer.settle, OFFER_S * 1000, 'timeout')
    else offer.settle('offline')
    return outcome
  }

  /** A device has answered; only the one that was asked counts. */
  answered({ offer_id, from_device_id, accepted, reason }: Record<string, unknown>): void {
    const offer = this.#offers.get(String(offer_id))
    if (offer && offer.target === from_device_id) offer.settle(accepted === true ? 'accepted' : handoffReason(reason))
  }

  /** The server did not pass a message on. */
  refused(id: string, code: unknown): void {
    this.#offers.get(id)?.settle(refusalReason(code))
  }

  reset(): void {
    for (const { settle } of [...this.#offers.values()]) settle()
    this.#last = undefined
  }
}

export const outgoing = new Outgoing()
