/*
 * Maps the platform's secrets, session and server list to calls of one shell plugin. The shell
 * holds the state; nothing is cached here, so each answer costs a call. The server list is built
 * from the origin in the session state, and `access` and `select` build on `credentials` and
 * `list`.
 */
import { ONLY_SERVER, serverAt, trimSlashes } from '../native/roots.ts'
import type { NativeSession, SecretStore, ServerList } from '../platform.ts'
import { type AndroidBridge, isRefusal } from './bridge.ts'

/** What the shell keeps in its protected store: small texts, its one server, and the sign-in there. */
export function androidSecrets(bridge: AndroidBridge) {
  const call = <Answer>(method: string, options?: object) => bridge.call<Answer>('OrvanSecrets', method, options)

  const secrets: SecretStore = {
    // The shell may answer null or leave the value out, and both become undefined; an empty text
    // is kept.
    get: async (name) => (await call<{ value?: string | null }>('get', { name })).value ?? undefined,
    set: (name, value) => call('set', { name, value }),
    delete: (name) => call('delete', { name }),
  }

  const session: NativeSession = {
    state: () => call('session'),
    signIn: ({ access_token, refresh_token, expires_in_s, image_grant }) =>
      call('signIn', { access_token, refresh_token, expires_in_s, image_grant }),
    signOut: (forget = false) => call('signOut', { forget }),
    access: async (force, rejected) => (await session.credentials(force, rejected))?.token,
    async credentials(force = false, rejected, origin) {
      // The optional fields are left out altogether when they have no value, while `force` is sent
      // in every case.
      const options = { force, ...(rejected ? { rejected_token: rejected } : {}), ...(origin ? { origin } : {}) }
      try {
        return await call('access', options)
      } catch (error) {
        // Being signed out is an ordinary state, so this one refusal becomes undefined. Other
        // errors, such as `ELOCKED`, go on to the caller, who would otherwise take a locked store
        // for a missing sign-in.
        if (isRefusal(error, 'EAUTH')) return
        throw error
      }
    },
  }

  const servers: Required<ServerList> = {
    async list() {
      const { origin } = await session.state()
      // With no origin the list is empty; otherwise it has exactly one entry, under the fixed id.
      return origin ? [serverAt(origin, ONLY_SERVER)] : []
    },
    async save(_id, url) {
      // The entry is returned only after the shell has accepted the address, so a refusal rejects
      // the save.
      await call('setServer', { origin: trimSlashes(url) })
      return serverAt(url, ONLY_SERVER)
    },
    async select(id) {
      const [server] = await servers.list()
      // Also throws when there is no server at all, because `server?.id` is undefined then.
      if (server?.id !== id) throw new Error(`no server ${id}`)
      return server
    },
    remove: () => call('signOut'),
    async move(from, to) {
      await call('moveServer', { from: trimSlashes(from), to: trimSlashes(to) })
      return serverAt(to, ONLY_SERVER)
    },
  }

  return { secrets, session, servers }
}
