/*
 * Starts a real server for each test and drives it as clients do, through fetch and WebSocket,
 * reaching into its household or control object to set the scene or read what happened. Hub tests
 * go through openPage, which signs in, opens the socket and queues what it hears, so that a test
 * can wait for one type of message at a time. Servers and folders on the shared cleanup list are
 * released after the test that made them; the last test closes its server itself.
 */
import { once } from 'node:events'
import { mkdtemp, rm, writeFile } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterEach, expect, test } from 'vitest'
import { WebSocket } from 'ws'
import type { HubMessage } from '#core/hub/messages.ts'
import { type LocalServer, type ServerOptions, startServer } from './server.ts'

const cleanups: (() => Promise<unknown>)[] = []
// splice empties the list before the first cleanup runs, so one that throws is not run again after
// the next test.
afterEach(async () => {
  for (const clean of cleanups.splice(0)) await clean()
})

async function start(options: ServerOptions = {}): Promise<LocalServer> {
  const server = await startServer(options)
  cleanups.push(server.close)
  return server
}

/** A page with an open hub; `next` waits for a message of a type. */
async function openPage(server: LocalServer, email: string, password: string) {
  const signIn = await fetch(`${server.url}api/v1/auth/password/login`, {
    method: 'POST',
    headers: { 'Content-Type': 'application/json' },
    body: JSON.stringify({ email, password, token_delivery: 'bearer', device_name: 'Orvan for Android' }),
  })
  const { tokens } = await signIn.json()
  // The token travels as a second subprotocol beside the real one. The server is expected to pick
  // orvan.v1, so the token does not come back in its answer.
  const protocols = ['orvan.v1', `orvan.bearer.${tokens.access_token}`]
  const socket = new WebSocket(`${server.url.replace('http', 'ws')}api/v1/ws`, protocols)
  const heard: HubMessage[] = []
  const waiting: (() => void)[] = []
  // A message is stored before the waiters wake, and they wake for any type. One that finds
  // nothing for itself queues again for the next message, which works because splice has already
  // emptied the list.
  socket.on('message', (data) => {
    heard.push(JSON.parse(String(data)))
    for (const wake of waiting.splice(0)) wake()
  })
  const closed = new Promise<number>((resolve) => socket.on('close', resolve))
  // Takes the oldest unread message of the type and leaves the others in place, so one that came
  // early is still found. There is no time limit: a message that never comes shows as a test that
  // times out.
  async function next(type: string): Promise<HubMessage> {
    for (;;) {
      const at = heard.findIndex((message) => message.type === type)
      const [message] = at < 0 ? [] : heard.splice(at, 1)
      if (message) return message
      await new Promise<void>((resolve) => waiting.push(resolve))
    }
  }
  const send = (message: HubMessage) => socket.send(JSON.stringify(message))
  await next('hello')
  return { next, send, closed, protocol: socket.protocol }
}

test('the hub tells devices of one another and carries their messages, but no film to a driver', async () => {
  const server = await start()
  const phone = await openPage(server, 'daniel@orvan.test', 'paper boats')
  expect((await phone.next('devices.snapshot')).data?.items).toHaveLength(1)
  const car = await openPage(server, 'daniel@orvan.test', 'paper boats')
  await openPage(server, 'olga@orvan.test', 'пароль12')
  const { device_id } = (await phone.next('device.presence')).data ?? {}
  // Two devices are the phone and the car; Olga's page belongs to another account and is not
  // counted.
  expect((await car.next('devices.snapshot')).data?.items).toHaveLength(2)
  expect(phone.protocol).toBe('orvan.v1')

  phone.send({ type: 'ping', id: 'p-1' })
  expect((await phone.next('pong')).re).toBe('p-1')
  const offer = (media: string, id: string) =>
    phone.send({ type: 'handoff.offer', id, data: { target_device_id: device_id, handoff: { media } } })
  offer('video', 'o-1')
  expect(await car.next('handoff.offer')).toMatchObject({ id: 'o-1', data: { from_device_id: expect.any(String) } })
  car.send({ type: 'state', data: { driving: true } })
  // Phone and car have separate connections, so the second offer could overtake the car's state.
  // Waiting for the presence change settles the order.
  await phone.next('device.presence')
  offer('video', 'o-2')
  expect(await phone.next('error')).toEqual({ type: 'error', re: 'o-2', data: { code: 'video_while_driving' } })
  offer('audio', 'o-3')
  // next gives the oldest unread offer, so o-3 here also shows that o-2 never reached the car.
  expect((await car.next('handoff.offer')).id).toBe('o-3')

  server.control.endSessions('daniel@orvan.test')
  expect(await car.closed).toBe(4401)
})

test('a child answers what it was offered, and offers nothing itself', async () => {
  const server = await start()
  const phone = await openPage(server, 'daniel@orvan.test', 'paper boats')
  const tv = await openPage(server, 'daniel@orvan.test', 'paper boats')
  const { id = '', profiles = [] } = server.household.accountByEmail('daniel@orvan.test') ?? {}
  // The two pages just opened are taken to be the last two sessions of the account, phone before
  // TV.
  const [onPhone, onTv] = server.household.sessions.of(id).slice(-2)
  if (onTv) onTv.profile = profiles.find(({ kids }) => kids)
  const target_device_id = onPhone?.device.id
  tv.send({ type: 'handoff.offer', id: 'o-1', data: { target_device_id } })
  expect((await tv.next('error')).data).toEqual({ code: 'not_allowed' })
  tv.send({ type: 'handoff.result', data: { target_device_id, offer_id: 'o-2', accepted: true } })
  expect((await phone.next('handoff.result')).data).toMatchObject({ offer_id: 'o-2', accepted: true })
})

test('every address of the application gives its page, told where it lives and who opens it', async () => {
  const dist = await mkdtemp(join(tmpdir(), 'orvan-'))
  cleanups.push(() => rm(dist, { recursive: true }))
  // The part after the plus sign in data-client is the build, which the API reports below as abc.
  const page = '<html><head><script data-client="web/1+abc"></script></head><body class="x">'
  await writeFile(join(dist, 'index.html'), page)
  await writeFile(join(dist, 'sw.js'), 'self')
  const { url, control } = await start({ base: '/media/', dist })
  const read = async (path: string) => {
    const answer = await fetch(url + path, { redirect: 'manual' })
    return [answer.status, answer.headers.get('Content-Type')?.split(';')[0], await answer.text()]
  }
  const drawn = page.replace('<head>', '<head><base href="/media/">')
  expect(await read('film/42')).toEqual([200, 'text/html', drawn.replace('<body', '<body id="h"')])
  expect(await read('p/secret')).toEqual([200, 'text/html', drawn.replace('<body', '<body id="p"')])
  const policy = (await fetch(url)).headers.get('Content-Security-Policy')
  expect([policy?.includes("default-src 'self'"), policy?.includes('unsafe')]).toEqual([true, false])
  expect(await read('sw')).toEqual([200, 'text/javascript', 'self'])
  expect((await read('assets/gone.js'))[0]).toBe(404)
  expect((await read('m/control/mails'))[0]).toBe(404)
  expect(JSON.parse(String((await read('api/v1/meta'))[2])).build).toBe('abc')

  // Fault paths are written without the base, here /media. With times at 1 the first request meets
  // the fault and the second gets through.
  control.addFault({ path: '/api/v1/meta', act: 'updating', times: 1 })
  control.addFault({ path: '/home*', status: 503 })
  expect((await read('api/v1/meta')).slice(0, 2)).toEqual([503, 'application/json'])
  expect((await read('api/v1/meta'))[0]).toBe(200)
  expect((await read('home'))[0]).toBe(503)
})

// The number is how many mails must exist afterwards: with drop the reset is never handled, so 0,
// while with lose it runs to its end and just the answer is lost, so 1.
test.each([
  ['drop', 'before', 0],
  ['lose', 'after', 1],
] as const)('%s breaks the connection %s the request is done', async (act, _, done) => {
  const { url, control } = await start()
  control.addFault({ path: '/api/v1/auth/password/reset', act })
  const email = 'daniel@orvan.test'
  const asked = fetch(`${url}api/v1/auth/password/reset`, {
    method: 'POST',
    headers: { 'Content-Type': 'application/json' },
    body: JSON.stringify({ email }),
  })
  await expect(asked).rejects.toThrow('fetch failed')
  expect(control.mails(email)).toHaveLength(done)
})

test('a live connection that is told to hang does not keep the server from closing', async () => {
  const { url, control, close } = await startServer()
  control.addFault({ path: '/api/v1/ws', act: 'hang', times: 1 })
  const pages = [1, 2].map(() => new WebSocket(`${url.replace('http', 'ws')}api/v1/ws`, 'orvan.v1'))
  // Only the second to arrive is answered, so the first hangs by then.
  await Promise.race(pages.map((page) => once(page, 'open')))
  // Were the hanging socket left open, server.close would wait for it and this test would time
  // out.
  await expect(close()).resolves.toBeUndefined()
})
