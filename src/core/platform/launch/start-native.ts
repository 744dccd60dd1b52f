import { connectivity } from '../../app/connectivity.svelte.ts'
import { API_PREFIX, probeFetch, seedProbes, serverBase } from '../../app/server.ts'
import { local } from '../../plain/storage.ts'
import { ONLY_SERVER, rootOf } from '../native/roots.ts'
import { shellPlatform } from '../native-platform.ts'
import { shellKind, shellLink } from '../native-shell.ts'
import type { Platform, SavedServer, ServerList } from '../platform.ts'
import { ignore } from '../storage/errors.ts'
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

/** What every signed-in start asks, all at once, as the boot loader does in a browser. */
function askAhead(): void {
  const paths = ['/setup', '/me', '/profiles']
  const probes = Object.fromEntries(paths.map((path) => [path, probeFetch(path)]))
  for (const probe of Object.values(probes)) probe.catch(ignore)
  seedProbes(paths, probes)
  // On a Wi-Fi that leads nowhere nobody should have to wait out their deadlines to get at the downloads.
  void connectivity.confirmLoss(connectivity.recovered)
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
  if (server.id !== ONLY_SERVER) shellLink.serverId = server.id
  const deviceName = shellKind === 'android' ? 'Orvan for Android' : 'Orvan for macOS'
  const session = new BearerSession({ secrets, native: platform.session, serverId: server.id, deviceName, now })
  session.install()
  if (await session.restore()) askAhead()
  shellLink.protocols = session.protocols
  return { mode: 'connected', platform, servers, server, session }
}
