import type { Server } from 'node:http'
import type { Duplex } from 'node:stream'
import { WebSocketServer } from 'ws'
import type { Faults } from './faults.ts'
import type { Household } from './household.ts'
import { rootOf, sessionOf } from './visitor.ts'

const PROTOCOL = 'orvan.v1'
/** Browsers cannot send a header along, so native shells offer their token as a second protocol. */
const BEARER = 'orvan.bearer.'

/** Answers the hub's connections; returns how to drop them all. */
export function serveHub(server: Server, household: Household, faults: Faults, base: string): () => void {
  const sockets = new WebSocketServer({ noServer: true, handleProtocols: () => PROTOCOL })
  /** They belong to nobody by now: the server would wait for them before it closes. */
  const hanging: Duplex[] = []
  server.on('upgrade', (incoming, socket, head) => {
    const url = new URL(incoming.url ?? '', `http://${incoming.headers.host}`)
    const path = url.pathname.slice(base.length)
    const offered = (incoming.headers['sec-websocket-protocol'] ?? '').split(/,\s*/)
    const fault = faults.meet('GET', path)
    if (fault?.act === 'hang') return void hanging.push(socket)
    if (fault?.act || fault?.status || path !== '/api/v1/ws' || !offered.includes(PROTOCOL)) return socket.destroy()

    const token = offered.find((protocol) => protocol.startsWith(BEARER))?.slice(BEARER.length)
    const headers = new Headers({ Host: url.host, Cookie: incoming.headers.cookie ?? '' })
    if (token) headers.set('Authorization', `Bearer ${token}`)
    const request = new Request(url, { headers })
    const session = sessionOf(request, rootOf(request, base), household)
    sockets.handleUpgrade(incoming, socket, head, (page) => {
      if (!session) return page.close(4401, 'session ended')
      const { receive, leave } = household.hub.join(session, page)
      page.on('message', (data, binary) => binary || receive(String(data)))
      page.on('close', leave)
    })
  })
  return () => {
    for (const page of sockets.clients) page.terminate()
    for (const socket of hanging) socket.destroy()
  }
}
