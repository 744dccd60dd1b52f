import { ONLY_SERVER } from '#core/platform/native/roots.ts'
import { saveServer } from '#core/platform/native/save-server.ts'
import { fill } from '../../dom.ts'
import { nativePlatform } from '../platform.ts'
import type { Text } from '../texts.ts'
import { raceAddressCheck } from './address.ts'
import { type Bearer, bearerFetch, bearerWebSocket } from './bearer.ts'
import { connectScreen } from './connect.ts'

/** Settles which server is used, and lets the page's requests and sockets carry the sign-in from then on. */
export async function start(app: HTMLElement, text: Text): Promise<{ root: string; bearer: Bearer }> {
  const platform = nativePlatform()
  const { session, servers } = platform
  const plain = fetch.bind(window)
  const { origin } = await session.state()
  const root = await (origin
    ? raceAddressCheck(app, text, origin, plain, {
        move: servers.move,
        forget: () => session.signOut(true),
        reload: () => location.reload(),
      })
    : connectScreen(app, text, plain, (root) => saveServer(servers, platform, { id: ONLY_SERVER, root, name: '' })))
  fill(app)

  const bearer = bearerFetch(session, root, plain)
  Object.assign(window, { fetch: bearer.fetch, WebSocket: bearerWebSocket(root, bearer.token, WebSocket) })
  return { root, bearer }
}
