import type { Platform, ServerList } from '../platform.ts'
import { ONLY_SERVER } from './roots.ts'

export const secretNames = (serverId: string) => ({ refresh: `refresh:${serverId}`, device: `device:${serverId}` })

/**
 * Saves a server whose address the user typed. Secrets are kept by id, and any address can claim an id, so those of
 * another origin go first.
 */
export async function saveServer(
  servers: ServerList,
  { secrets, session }: Pick<Platform, 'secrets' | 'session'>,
  { id, root, name }: { id: string; root: string; name: string },
): Promise<void> {
  // A shell that holds the sign-in has one server, whose device key is still there after it was forgotten.
  const keptAs = session ? ONLY_SERVER : id
  const replaced = (await servers.list()).find((server) => server.id === keptAs)
  if (replaced ? replaced.origin !== new URL(root).origin : session) {
    if (replaced) await session?.signOut()
    for (const secret of Object.values(secretNames(keptAs))) await secrets?.delete(secret)
  }
  await servers.save(id, root, name)
}
