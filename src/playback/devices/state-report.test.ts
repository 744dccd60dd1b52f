/*
 * Feeds `StateReport` states with times given by hand, so no clock is involved, and records the
 * position of those it sends. An undefined entry in `sent` is the message that nothing plays any
 * more.
 */
import { beforeEach, expect, test } from 'vitest'
import type { NowPlayingInfo } from '#core/hub/messages.ts'
import { StateReport } from './state-report.ts'

const film: NowPlayingInfo = {
  item_id: 'film',
  media: 'video',
  state: 'playing',
  position_s: 100,
  duration_s: 105,
  volume: 1,
  muted: false,
  sub_indexes: [],
}

let sent: unknown[]
let open: boolean
let report: StateReport
beforeEach(() => {
  sent = []
  open = true
  // Answers as the hub would: false while closed, with nothing recorded, and otherwise true, since
  // `push` returns the new length.
  report = new StateReport(({ data }) => open && sent.push((data?.now_playing as NowPlayingInfo)?.position_s) > 0)
})

test('a steady film is told every ten seconds, a jump, a change and the end at once', () => {
  const tell = (seconds: number, info?: Partial<NowPlayingInfo>) =>
    report.publishState(info && { ...film, ...info }, seconds * 1000)
  tell(0, { position_s: 0 })
  tell(2, { position_s: 2 })
  // At 4 s the film should be at 4; 2.6 is off by 1.4, within the 1.5 allowed, so it stays untold.
  tell(4, { position_s: 2.6 })
  tell(10, { position_s: 10 })
  // One second after 10 the place should be 11, so 13 is a jump.
  tell(11, { position_s: 13 })
  // The place is as expected, but `muted` is part of the key.
  tell(12, { position_s: 14, muted: true })
  tell(13)
  tell(30)
  expect(sent).toEqual([0, 10, 13, 14, undefined])
})

test('a paused film keeps its place; what the hub did not take counts as untold', () => {
  const paused = { ...film, state: 'paused' } as const
  open = false
  report.publishState(paused, 0)
  open = true
  report.publishState(paused, 1000)
  // Eight seconds after the last report, and a paused film is expected to stay at 100.
  report.publishState(paused, 9000)
  report.forget()
  report.publishState(paused, 9100)
  expect(sent).toEqual([100, 100])
})
