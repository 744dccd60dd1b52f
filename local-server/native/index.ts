/*
 * Runs the host of one shell behind an HTTP server on a free local port. HTML pages leave it with
 * the bridge script and the host's kind and network written into them. Over a WebSocket the page
 * then sends commands, each with an id, and gets back answers, refusals and the host's events.
 */
import { readFile } from 'node:fs/promises'
import type { IncomingMessage, Server } from 'node:http'
import type { AddressInfo } from 'node:net'
import { createAdaptorServer } from '@hono/node-server'
import { Hono } from 'hono'
import { type WebSocket, WebSocketServer } from 'ws'
import type { ShellKind } from '#core/platform/native-shell.ts'
import { servePage } from '../pages.ts'
import { rangeOf } from '../playback/serve.ts'
import { type AndroidHost, createAndroid } from './android.ts'
import { createMacos, type MacosHost } from './macos.ts'

interface Hosts {
  android: AndroidHost
  macos: MacosHost
}

export type Shell<Kind extends ShellKind = ShellKind> = Hosts[Kind] & {
  /** Of the app's own pages, with a trailing slash. */
  url: string
  close(): Promise<void>
}

const hosts: { [Kind in ShellKind]: () => Hosts[Kind] } = { android: createAndroid, macos: createMacos }

function connect(host: Hosts[ShellKind], socket: WebSocket): void {
  const send = (message: object) => socket.send(JSON.stringify(message))
  // `onEvent` returns its own unsubscribe function, which serves as the close handler: a page that
  // goes away leaves no listener that sends into a dead socket.
  socket.on(
    'close',
    host.onEvent((event, payload) => send({ event, payload })),
  )
  socket.on('message', async (text) => {
    const { id, name, options, bytes } = JSON.parse(String(text))
    try {
      const answer = await host.ask(name, {
        ...options,
        ...(bytes !== undefined && { bytes: Buffer.from(bytes, 'base64') }),
      })
      // JSON cannot carry an ArrayBuffer, so it travels as base64. The id matches answers to
      // commands, as these may finish out of order.
      send(answer instanceof ArrayBuffer ? { id, bytes: Buffer.from(answer).toString('base64') } : { id, answer })
    } catch (error) {
      // Spreading an Error skips `message`, which is not enumerable. The macOS host throws plain
      // strings, and they pass as they are.
      send({ id, refusal: error instanceof Error ? { ...error, message: error.message } : error })
    }
  })
}

/** A stored file, as a media element asks for it. */
function sendFile(file: Buffer, range: string | undefined): Response {
  const [from, to] = (range && rangeOf(range, file.length)) || [0, file.length]
  // `to` is exclusive while Content-Range is inclusive: from 10 to 20 of 100 bytes gives `bytes
  // 10-19/100`.
  return new Response(new Uint8Array(file.subarray(from, to)), {
    status: range ? 206 : 200,
    headers: { 'Accept-Ranges': 'bytes', ...(range && { 'Content-Range': `bytes ${from}-${to - 1}/${file.length}` }) },
  })
}

/** A stand-in shell: it serves the built application on an origin of its own and outlives the reloads of its page. */
export async function startShell<Kind extends ShellKind>(kind: Kind, dist: string): Promise<Shell<Kind>> {
  const host = hosts[kind]()
  const bridge = await readFile(new URL('bridge.js', import.meta.url), 'utf8')

  const app = new Hono()
  // Has to be registered before the `*` route, which would otherwise answer for it.
  app.get('/host/files/:location/:name', ({ req, notFound }) => {
    const drives = host.kind === 'macos' ? host.locations : []
    const file = drives.find(({ id }) => id === req.param('location'))?.read(req.param('name'))
    return file ? sendFile(file, req.header('Range')) : notFound()
  })
  app.get('*', async ({ req, html, notFound }) => {
    if (req.path.startsWith('/api/')) return notFound()
    const answer = await servePage(new Request(req.url), req.path.slice(1), dist, '')
    if (!answer.headers.get('Content-Type')?.startsWith('text/html')) return answer
    const script = `<script data-kind="${kind}" data-network="${host.network}">${bridge}</script>`
    // A replacer function, because `$&` and the like in the bridge's code would be read as
    // patterns in a plain string.
    return html((await answer.text()).replace('<title>', () => `${script}<title>`))
  })

  const server = createAdaptorServer({ fetch: app.fetch, overrideGlobalObjects: false }) as Server
  await new Promise<void>((resolve) => server.listen(0, '127.0.0.1', resolve))
  // The local server announces `localhost`, so this is another site, as a real shell's page is.
  const origin = `http://127.0.0.1:${(server.address() as AddressInfo).port}`
  const verifyClient = ({ req }: { req: IncomingMessage }) => req.headers.origin === origin
  const sockets = new WebSocketServer({ server, path: '/host/bridge', verifyClient })
  sockets.on('connection', (socket) => connect(host, socket))

  // Extends the host itself: `setNetwork` writes to this object, and a copy would keep the old
  // `network`.
  return Object.assign(host, {
    url: `${origin}/`,
    close: () =>
      new Promise<void>((resolve) => {
        // `closeAllConnections` does not reach upgraded sockets, so `server.close` would go on
        // waiting for the bridge.
        for (const socket of sockets.clients) socket.terminate()
        server.close(() => resolve())
        server.closeAllConnections()
      }),
  })
}
