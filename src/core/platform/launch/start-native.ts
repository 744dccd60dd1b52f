import { connectivity } from '../../app/connectivity.svelte.ts'
import { API_PREFIX, serverBase } from '../../app/server.ts'
import { local } from '../../plain/storage.ts'
import { rootOf } from '../native/roots.ts'
import { shellPlatform } from '../native-platform.ts'
import { shellKind, shellLink } from '../native-shell.ts'
import type { Platform, SavedServer, ServerList } from '../platform.ts'
import { addressOf, BearerSession } from './bearer-session.ts'
import { type KeptTexts, storedMode } from './mode.ts'
import { localServerList } from './servers.ts'

interface Start {
  platform: Platform
  servers: ServerList
}

export interface ConnectedStart extends Start {
  mode: 'connected'
  server: SavedServer
  session: BearerSession
}

export type NativeStart = ConnectedStart | (Start & { mode: 'first' | 'standalone' })

export interface StartOptions {
  platform?: Platform
  storage?: KeptTexts
  now?: () => number
}

function goStandalone(): void {
  shellLink.alone = true
  connectivity.stayOffline()
  const { fetch } = globalThis
  globalThis.fetch = (input, init) =>
    addressOf(input).startsWith(`${serverBase()}${API_PREFIX}/`)
      ? Promise.reject(new TypeError('standalone: no server'))
      : fetch(input, init)
}

/** Takes up the mode that was chosen; nothing may ask a server before. Answers nothing in a browser. */
export async function startShell(options: StartOptions = {}): Promise<NativeStart | undefined> {
  const { platform = await shellPlatform(), storage = local, now } = options
  if (!platform) return
  const { secrets, servers = localServerList(storage) } = platform
  const mode = storedMode(storage)
  if (mode === 'standalone') {
    goStandalone()
    return { mode, platform, servers }
  }

  // The mode stays stored, so a list that is locked now is there again at the next start.
  const saved = mode === 'connected' ? await servers.list().catch(() => []) : []
  const server = saved.find(({ current }) => current)
  if (!server || !secrets) return { mode: 'first', platform, servers }

  shellLink.root = rootOf(server)
  const deviceName = shellKind === 'android' ? 'Orvan for Android' : 'Orvan for macOS'
  const session = new BearerSession({ secrets, native: platform.session, serverId: server.id, deviceName, now })
  session.install()
  await session.restore()
  shellLink.protocols = session.protocols
  return { mode: 'connected', platform, servers, server, session }
}
