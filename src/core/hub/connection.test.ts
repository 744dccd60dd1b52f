/*
 * Drives the hub connection through greeting, heartbeat, reconnecting and stopping without a
 * network or real waiting. `connect` hands it fake sockets, a clock, timers and a random source
 * that gives 0, so each wait is the shortest possible. Tests speak for the server through `says`
 * and `ends`, move time with `pass`, and read the outcome from `sockets`, `seen` and `pending`.
 */
import { describe, expect, it } from 'vitest'
import { DEFAULT_DEADLINE_MS } from '../plain/deadline.ts'
import { HubConnection, type HubConnectionOptions, reconnectDelay } from './connection.ts'
import type { HubMessage } from './messages.ts'

class FakeSocket {
  /**
   * The value of an open WebSocket; `send` of the connection refuses any other.
   */
  readyState = 1
  sent: HubMessage[] = []
  closed: [code?: number, reason?: string] | undefined
  onmessage: ((event: { data: unknown }) => void) | null = null
  onclose: ((event: { code: number }) => void) | null = null

  send(text: string) {
    this.sent.push(JSON.parse(text))
  }
  /**
   * Keeps the arguments and does not call `onclose`, so a test sees what the connection does by
   * itself. Closing without arguments leaves an empty list, which still counts as defined.
   */
  close(...reason: [number?, string?]) {
    this.closed = reason
  }
  says(type: string, data?: object) {
    this.onmessage?.({ data: JSON.stringify({ type, data }) })
  }
  ends(code: number) {
    this.onclose?.({ code })
  }
}

/** A connection whose time only passes when the test says so. */
function connect(more: Partial<HubConnectionOptions> = {}) {
  let time = 0
  let timers: { at: number; task: () => void }[] = []
  const sockets: FakeSocket[] = []
  const seen: string[] = []
  const connection = new HubConnection({
    url: 'wss://orvan.test/api/v1/ws',
    open() {
      const socket = new FakeSocket()
      sockets.push(socket)
      return socket as unknown as WebSocket
    },
    onMessage: ({ type }) => seen.push(type),
    onOpen: () => seen.push('(open)'),
    onStatus: (status) => seen.push(`(${status})`),
    onSignedOut: () => seen.push('(ended)'),
    random: () => 0,
    now: () => time,
    setTimeout(task, ms) {
      const timer = { at: time + ms, task }
      timers.push(timer)
      return timer as unknown as ReturnType<typeof setTimeout>
    },
    clearTimeout(timer) {
      timers = timers.filter((each) => each !== (timer as unknown))
    },
    ...more,
  })
  // `setImmediate` comes after the promise callbacks that are due, so the socket that `#connect`
  // awaits has its handlers by then.
  const settle = () => new Promise<void>((resolve) => setImmediate(resolve))
  return {
    connection,
    sockets,
    seen,
    settle,
    get socket() {
      return sockets.at(-1) as FakeSocket
    },
    get pending() {
      return timers.length
    },
    // Runs due timers one by one, earliest first, with the clock set to each one's own time.
    // Looking again after each lets timers that a task has just set run too, if they fall within
    // the span.
    async pass(ms: number) {
      const end = time + ms
      for (;;) {
        await settle()
        const next = timers.filter(({ at }) => at <= end).sort((a, b) => a.at - b.at)[0]
        if (!next) break
        timers = timers.filter((timer) => timer !== next)
        time = next.at
        next.task()
      }
      time = end
    },
    async open(hello?: object) {
      connection.start()
      await settle()
      this.socket.says('hello', hello)
    },
  }
}

describe('the greeting', () => {
  it('opens the hub; nothing goes out before it', async () => {
    const hub = connect()
    hub.connection.start()
    // The second start finds the status 'connecting' and opens nothing.
    hub.connection.start()
    await hub.settle()
    expect(hub.connection.send({ type: 'state' })).toBe(false)

    hub.socket.onmessage?.({ data: 'nonsense' })
    hub.socket.onmessage?.({ data: '{"id":"typeless"}' })
    hub.socket.onmessage?.({ data: new ArrayBuffer(1) })
    hub.socket.says('hello')
    expect(hub.connection.send({ type: 'state' })).toBe(true)
    expect(hub.socket.sent).toEqual([{ type: 'state' }])
    // The first '(open)' is the status, the second the `onOpen` call, and the greeting itself
    // follows as a message. The three unreadable messages leave no trace.
    expect(hub.seen).toEqual(['(connecting)', '(open)', '(open)', 'hello'])
    expect(hub.sockets).toHaveLength(1)
  })

  it('is not waited for without end', async () => {
    const hub = connect()
    hub.connection.start()
    await hub.pass(DEFAULT_DEADLINE_MS)
    expect(hub.connection.status).toBe('waiting')
    const [late] = hub.sockets
    expect(late?.closed).toBeDefined()
    // Giving up took the handlers off the socket, so this greeting reaches nobody.
    late?.says('hello')
    expect(hub.connection.status).toBe('waiting')
  })

  // Zero or nothing falls back to 25 seconds; anything else below one second is raised to one.
  it.each([
    [undefined, 25_000],
    [{ heartbeat_s: 0 }, 25_000],
    [{ heartbeat_s: 0.5 }, 1000],
    [{ heartbeat_s: 7 }, 7000],
  ])('%o sets a heartbeat of %d ms', async (hello, ms) => {
    const hub = connect()
    await hub.open(hello)
    await hub.pass(ms - 1)
    expect(hub.socket.sent).toEqual([])
    await hub.pass(1)
    expect(hub.socket.sent).toEqual([{ type: 'ping', id: 'p-1' }])
  })
})

it('drops a connection that fell silent, however often it was pinged', async () => {
  const hub = connect()
  // The idle limit is raised to its minimum of 2 seconds. The pong at 2000 keeps the beats at 3000
  // and 4000 within it; at 5000 the silence is 3000 ms and the connection is dropped instead of
  // pinged.
  await hub.open({ heartbeat_s: 1, idle_timeout_s: 1 })
  const { socket } = hub
  await hub.pass(2000)
  socket.says('pong')
  await hub.pass(2000)
  expect(socket.sent).toHaveLength(4)
  expect(socket.closed).toBeUndefined()
  await hub.pass(1000)
  expect(socket.closed).toEqual([4000, 'idle'])
  expect(hub.connection.status).toBe('waiting')
})

describe('reconnecting', () => {
  it('waits longer each time, up to half a minute, and spreads the pages', () => {
    // Attempt 5 would reach 32 seconds and is cut to 30; a random 0 gives half the limit, 1 the
    // whole.
    const waits = (random: number) => [0, 1, 2, 5, 50].map((attempt) => reconnectDelay(attempt, () => random))
    expect(waits(0)).toEqual([500, 1000, 2000, 15_000, 15_000])
    expect(waits(1)).toEqual([1000, 2000, 4000, 30_000, 30_000])
  })

  it('starts afresh only after a greeting', async () => {
    const hub = connect()
    hub.connection.start()
    await hub.settle()
    // Opens, but never greets: the attempts go on counting.
    for (const wait of [500, 1000, 2000]) {
      const count = hub.sockets.length
      hub.socket.ends(1006)
      await hub.pass(wait - 1)
      expect(hub.sockets).toHaveLength(count)
      await hub.pass(1)
      expect(hub.sockets).toHaveLength(count + 1)
    }
    hub.socket.says('hello')
    // Without the greeting this would be the fourth wait in a row, 4000 ms instead of 500.
    hub.socket.ends(1012)
    await hub.pass(500)
    expect(hub.connection.status).toBe('connecting')
  })

  it('goes on when no socket can be opened', async () => {
    let tries = 0
    const hub = connect({
      open() {
        tries++
        throw new Error('refused')
      },
    })
    hub.connection.start()
    // Tries fall at 0, 500 and 1500 ms: a failed opening counts like a lost connection.
    await hub.pass(1500)
    expect(tries).toBe(3)
  })

  it('comes at once when nudged, but only out of a wait', async () => {
    const hub = connect()
    await hub.open()
    hub.connection.nudge()
    hub.socket.ends(1006)
    expect(hub.sockets).toHaveLength(1)
    hub.connection.nudge()
    hub.connection.nudge()
    await hub.settle()
    expect(hub.sockets).toHaveLength(2)
    // The one timer left is the deadline for the greeting; the retry was cleared by the first
    // nudge, and the second found the status 'connecting'.
    expect(hub.pending).toBe(1)
  })
})

it('never returns once the server has ended the sign-in', async () => {
  const hub = connect()
  await hub.open()
  hub.socket.ends(4401)
  hub.connection.nudge()
  await hub.pass(600_000)
  expect(hub.sockets).toHaveLength(1)
  expect(hub.pending).toBe(0)
  expect(hub.seen.slice(-2)).toEqual(['(signedOut)', '(ended)'])
})

it('stops for good, also while a socket is still being opened', async () => {
  const late = new FakeSocket()
  let arrive = (_: WebSocket) => {}
  const hub = connect({
    open: () =>
      new Promise((resolve) => {
        arrive = resolve
      }),
  })
  hub.connection.start()
  // `start` has called `open` before it returns, so `arrive` is already the real resolver.
  // Stopping raises the opening count, by which the socket that comes later is recognised and
  // closed.
  hub.connection.stop()
  arrive(late as unknown as WebSocket)
  await hub.settle()
  expect(late.closed).toEqual([1000])
  expect(late.onmessage).toBeNull()
  expect(hub.pending).toBe(0)
  expect(hub.connection.status).toBe('stopped')
})
