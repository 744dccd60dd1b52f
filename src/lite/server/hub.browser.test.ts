/*
 * Drives the hub through a made-up WebSocket class and a fake clock. The helper start collects the
 * sockets opened and the messages sent, and plays the server by handing messages to the newest
 * socket. The tests cover telling capabilities, answering offers and deciding when a dropped
 * connection has the server checked.
 */
import { expect, test, vi } from 'vitest'
import type { StartResult } from '../host.ts'
import { fakeClock, ROOT, serve } from '../testing.ts'
import { alerts } from './alerts.ts'
import { startHub } from './hub.ts'

function start(started: Promise<StartResult> = Promise.resolve(undefined)) {
  const sockets: Socket[] = []
  const sent: { type: string; data?: object }[] = []
  class Socket {
    readyState = 1
    onopen = () => {}
    onclose = (_: { code: number }) => {}
    onmessage = (_: { data: string }) => {}
    constructor() {
      sockets.push(this)
    }
    send = (text: string) => sent.push(JSON.parse(text))
    /**
     * Reports the close at once, with a code other than the end of the session, so a reconnection
     * follows.
     */
    close = () => this.onclose({ code: 1006 })
  }
  vi.stubGlobal('WebSocket', Socket)
  startHub(ROOT, { now: () => undefined, command() {}, start: () => started, onchange() {} })
  const tell = (type: string, data?: object) => sockets.at(-1)?.onmessage({ data: JSON.stringify({ type, data }) })
  return { sockets, sent, tell }
}

test('capabilities are told once, and again only after a failure', async () => {
  const pass = fakeClock()
  const answers = [503, 200]
  const asked = serve(() => answers.shift())
  const { sent, tell } = start()
  for (let i = 0; i < 3; i++) {
    tell('hello')
    await pass()
  }
  expect(asked).toHaveLength(2)
  // An undefined now_playing is lost in JSON, hence the empty data.
  expect(sent).toEqual(Array(3).fill({ type: 'state', data: {} }))
})

test('an offer is answered when its start has settled, and music at once', async () => {
  const pass = fakeClock()
  const { sent, tell } = start(new Promise((resolve) => setTimeout(resolve, 2000, 'updating')))
  for (const media of ['video', 'audio']) {
    tell('handoff.offer', { from_device_id: 'phone', offer_id: media, handoff: { item_id: 'a', media } })
  }
  await pass(2000)
  expect(sent.map(({ data }) => data)).toEqual([
    { target_device_id: 'phone', offer_id: 'audio', accepted: false, reason: 'unsupported' },
    { target_device_id: 'phone', offer_id: 'video', accepted: false, reason: 'updating' },
  ])
})

test('the server is checked once, when the first reconnection after a drop fails', async () => {
  const pass = fakeClock()
  const check = vi.spyOn(alerts, 'confirmLoss')
  vi.spyOn(Math, 'random').mockReturnValue(0)
  const { sockets } = start()
  // No socket opens here, so the 5 s limit closes two of them and a third is waiting; without a
  // first connection no check is due.
  await pass(12_000)
  expect([sockets.length, check.mock.calls.length]).toEqual([3, 0])
  sockets[2]?.onopen()
  sockets[2]?.close()
  await pass(500)
  expect([sockets.length, check.mock.calls.length]).toEqual([4, 0])
  // The fourth socket runs into the limit with attempt at 1 and has the server checked; later
  // failures find a higher attempt.
  await pass(60_000)
  expect(check).toHaveBeenCalledOnce()
})
