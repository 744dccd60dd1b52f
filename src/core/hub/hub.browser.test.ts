/*
 * Tests the page's hub on top of the real connection and its real timers, with only the browser's
 * WebSocket replaced. Each opening adds a `FakeSocket` to `all`; `opened` waits for the nth, and
 * the test then plays the server on it. Since `hub` is shared and ignores a start while it has a
 * connection, it is stopped after each test.
 */
import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import { connectivity } from '../app/connectivity.svelte.ts'
import { type Account, session } from '../app/session.svelte.ts'
import { shellLink } from '../platform/native-shell.ts'
import { type HubMessage, hub } from './hub.svelte.ts'

class FakeSocket {
  static all: FakeSocket[] = []
  readyState = 1
  onmessage: ((event: { data: unknown }) => void) | null = null
  onclose: ((event: { code: number }) => void) | null = null
  readonly url: string
  readonly protocols: string[]
  constructor(url: string, protocols: string[]) {
    // Kept for the tests that check the address and the protocols offered.
    this.url = url
    this.protocols = protocols
    FakeSocket.all.push(this)
  }
  send() {}
  close() {}
  says(type: string, data?: object) {
    this.onmessage?.({ data: JSON.stringify({ type, data }) })
  }
}

const report = vi.fn(() => Promise.resolve())

/** The socket of the next opening. */
const opened = (count: number) =>
  vi.waitFor(() => {
    const socket = FakeSocket.all[count - 1]
    if (!socket) throw new Error('no socket yet')
    return socket
  })

beforeEach(() => {
  FakeSocket.all = []
  report.mockClear()
  vi.stubGlobal('WebSocket', FakeSocket)
})
afterEach(() => hub.stop())

const tv = { device_id: 'tv', online: true }
const phone = { device_id: 'phone', online: true }

it('keeps who is online while the hub is open', async () => {
  hub.start(report)
  const socket = await opened(1)
  expect(socket.url).toMatch(/^ws:.*\/api\/v1\/ws$/)
  socket.says('hello')
  expect(document.documentElement.dataset.hub).toBe('open')

  const { changes } = hub
  socket.says('devices.snapshot', { items: [tv] })
  socket.says('device.presence', phone)
  expect([...hub.presence.keys()]).toEqual(['tv', 'phone'])
  // One for the snapshot and one for the phone, which was not in it.
  expect(hub.changes).toBe(changes + 2)

  const heard = hub.heardAt.get('tv') ?? Number.NaN
  // Gives `performance.now()` time to move on, since the comparison below is strict.
  await new Promise((resolve) => setTimeout(resolve, 5))
  socket.says('device.presence', { ...tv, now_playing: { item_id: 'film' } })
  expect(hub.presence.get('tv')?.now_playing?.item_id).toBe('film')
  expect(hub.heardAt.get('tv')).toBeGreaterThan(heard)
  socket.says('device.presence', { ...phone, online: false })
  socket.says('device.presence', { device_id: 'unknown', online: false })
  expect([...hub.presence.keys()]).toEqual(['tv'])
  // Still two: news of a device already online, one going offline and an unknown one do not count.
  expect(hub.changes).toBe(changes + 2)

  socket.onclose?.({ code: 1006 })
  // Who is online is unknown without a connection, so both maps are emptied as soon as the status
  // leaves 'open'.
  expect(hub.status).toBe('waiting')
  expect(hub.presence.size + hub.heardAt.size).toBe(0)
})

it('lets every listener hear a message, whatever the others do', async () => {
  const heard: string[] = []
  const note = (name: string) => (message: HubMessage) => void heard.push(`${name} ${message.type}`)
  vi.spyOn(console, 'error').mockImplementation(() => {})
  const stops = [
    hub.listen((message) => {
      note('first')(message)
      stops[0]?.()
      stops.push(hub.listen(note('late')))
      throw new Error('listener')
    }),
    hub.listen(note('second')),
    hub.onHello(() => heard.push('hello')),
  ]
  hub.start(report)
  const socket = await opened(1)
  socket.says('hello')
  socket.says('queue.changed')
  expect(heard).toEqual(['first hello', 'second hello', 'hello', 'second queue.changed', 'late queue.changed'])
  for (const stop of stops) stop()
})

it('reports the capabilities once per start, and again only after a failure', async () => {
  report.mockRejectedValueOnce(new Error('no answer'))
  hub.start(report)
  const socket = await opened(1)
  for (let i = 0; i < 3; i++) {
    socket.says('hello')
    // Lets the failed report be caught, which clears the mark that it was made. The first greeting
    // fails, the second reports again, the third has nothing left to do.
    await Promise.resolve()
    await Promise.resolve()
  }
  expect(report).toHaveBeenCalledTimes(2)

  hub.stop()
  // The mark belongs to one start, so a new start reports once more.
  hub.start(report)
  ;(await opened(2)).says('hello')
  expect(report).toHaveBeenCalledTimes(3)
})

it('asks about a lost server only when a reconnect fails, too', async () => {
  const confirm = vi.spyOn(connectivity, 'confirmLoss').mockResolvedValue()
  // Makes the waits 500 ms, half their limit, so that the next socket comes before `waitFor` gives
  // up.
  vi.spyOn(Math, 'random').mockReturnValue(0)
  hub.start(report)
  ;(await opened(1)).onclose?.({ code: 1006 })
  const second = await opened(2)
  second.says('hello')
  // This loss follows a greeting and counts as the first, which asks nothing. The third socket
  // closes without a greeting, which makes two. The very first close did not count, as the hub had
  // never been open.
  second.onclose?.({ code: 1012 })
  const third = await opened(3)
  expect(confirm).not.toHaveBeenCalled()
  third.onclose?.({ code: 1006 })
  expect(confirm).toHaveBeenCalledOnce()
})

it('signs out with the sign-in it belongs to, not with a later one', async () => {
  const account = { session_id: 'one' } as Account
  session.signedIn(account)
  hub.start(report)
  const socket = await opened(1)
  // The connection remembers the sign-in it was started under, so its end must not touch the newer
  // one.
  session.signedIn({ ...account, session_id: 'two' })
  socket.onclose?.({ code: 4401 })
  expect(session.status).toBe('signedIn')

  hub.stop()
  // Started again, the hub belongs to the current sign-in, and the same code now ends the session.
  hub.start(report)
  ;(await opened(2)).onclose?.({ code: 4401 })
  expect(session.status).toBe('anonymous')
  expect(hub.status).toBe('signedOut')
})

it('asks a native shell for its token at every opening', async () => {
  let token = 0
  // Counts up with each call, so the numbers below show that the second opening did not reuse the
  // first token.
  vi.spyOn(shellLink, 'protocols').mockImplementation(async () => [`orvan.bearer.${++token}`])
  vi.spyOn(Math, 'random').mockReturnValue(0)
  hub.start(report)
  const first = await opened(1)
  first.onclose?.({ code: 1006 })
  const second = await opened(2)
  expect([first.protocols, second.protocols]).toEqual([
    ['orvan.v1', 'orvan.bearer.1'],
    ['orvan.v1', 'orvan.bearer.2'],
  ])
})
