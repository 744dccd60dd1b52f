import type { HubMessage, NowPlayingInfo } from '#core/hub/messages.ts'

const JUMP_S = 1.5
const REPEAT_MS = 10_000

/** Two states with the same key differ in their position at most. */
const keyOf = (info: NowPlayingInfo | undefined): string =>
  info
    ? JSON.stringify([
        info.item_id,
        info.media,
        info.state,
        info.volume,
        info.muted,
        info.audio_index,
        info.sub_indexes,
        info.private,
        info.queue_index,
        info.queue_item_ids?.length,
        Math.round(info.duration_s ?? 0),
      ])
    : ''

/** Throttle: tells the other devices what plays here, as seldom as lets them know the position all the time. */
export class StateReport {
  #send: (message: HubMessage) => boolean
  #last: { key: string; position: number; at: number; playing: boolean } | undefined

  constructor(send: (message: HubMessage) => boolean) {
    this.#send = send
  }

  /** Asked on every change, and from time to time. */
  publishState(info: NowPlayingInfo | undefined, now = performance.now()): void {
    const key = keyOf(info)
    const position = info?.position_s ?? 0
    const last = this.#last
    if (last?.key === key) {
      const expected = last.position + (last.playing ? (now - last.at) / 1000 : 0)
      if (!info || (Math.abs(position - expected) <= JUMP_S && now - last.at < REPEAT_MS)) return
    }
    if (!this.#send({ type: 'state', data: info ? { now_playing: info } : {} })) return
    this.#last = { key, position, at: now, playing: info?.state === 'playing' }
  }

  /** A new connection knows nothing yet. */
  forget(): void {
    this.#last = undefined
  }
}
