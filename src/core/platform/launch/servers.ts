/*
 * Keeps a list of servers as JSON text in the given storage and moves a server to a new address.
 * Each change reads the whole list, alters it and writes it back; nothing is held in memory.
 * Saving or selecting a server makes it the current one in place of the others, while removing the
 * current one leaves none.
 */
import { hostOf, rootOf, serverAt } from '../native/roots.ts'
import type { SavedServer, ServerList } from '../platform.ts'
import type { KeptTexts } from './mode.ts'

const SERVERS_KEY = 'orvan.shell.servers'

/** For a shell that keeps no servers itself. */
export function localServerList(storage: KeptTexts): ServerList {
  function read(): SavedServer[] {
    // What cannot be parsed, or is no array, counts as an empty list.
    try {
      const kept = JSON.parse(storage.get(SERVERS_KEY) ?? '')
      return Array.isArray(kept) ? kept : []
    } catch {
      return []
    }
  }
  const write = (servers: SavedServer[]) => storage.set(SERVERS_KEY, JSON.stringify(servers))
  const without = (id: string) => read().filter((server) => server.id !== id)

  return {
    list: async () => read(),
    async save(id, url, name) {
      const made = serverAt(url, id, name)
      const server = { ...made, path: made.path || '/' }
      // An entry with the same id is replaced, not doubled, and the saved server goes last.
      write([...without(id).map((other) => ({ ...other, current: false })), server])
      return server
    },
    async select(id) {
      const servers = read().map((server) => ({ ...server, current: server.id === id }))
      const chosen = servers.find(({ current }) => current)
      // Thrown before `write`, so an unknown id leaves the stored choice alone.
      if (!chosen) throw new Error(`no server ${id}`)
      write(servers)
      return chosen
    },
    remove: async (id) => write(without(id)),
  }
}

/** Follows a server to the address that it announced itself, and so keeps the sign-in. */
export const moveServer = (servers: ServerList, server: SavedServer, to: string): Promise<SavedServer> =>
  servers.move ? servers.move(rootOf(server), to) : servers.save(server.id, to, hostOf(to))
