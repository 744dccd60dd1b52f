/*
 * Keeps one connection per companion service in a map and derives settings and health from it. A
 * body goes through `connectionOf`, which validates it and fills in a kept credential; `save`
 * stores the result, `test` merely tries it. Health is not stored: it is worked out on each call
 * by testing the stored connection again.
 */
import type { IntegrationHealth, ServiceConnectionBody, ServiceId, ServiceSettings } from '#admin/services/records.ts'
import { isServiceId, modesOf, serviceIds, takesPassword } from '#admin/services/tables.ts'
import { absent, invalid } from '../../handlers.ts'
import { type Household, iso } from '../../household.ts'
import { compatOf, products, testService } from './samples.ts'

interface Connection {
  mode: ServiceConnectionBody['mode']
  url?: string | undefined
  username?: string | undefined
  credential?: string | undefined
  checked_at: number
  admin_version?: string
}

export type Services = ReturnType<typeof createServices>

const isAddress = (url: string) => /^https?:\/\//.test(url) && URL.canParse(url)

/** The companion services as the wizard, the editors and the health list all see them. */
export function createServices({ now }: Household) {
  const connections = new Map<ServiceId, Connection>()

  /** What a body comes to, with the credential that it leaves to the server. */
  function connectionOf(service: ServiceId, body: ServiceConnectionBody): Connection {
    if (!isServiceId(service)) absent()
    const { mode, url, username } = body
    if (!modesOf(service).includes(mode)) throw invalid({ '/mode': 'invalid' })
    // The other modes carry no address or credential, so saving one of them forgets what an
    // earlier `existing` connection held.
    if (mode !== 'existing') return { mode, checked_at: now() }
    if (!url || !isAddress(url)) throw invalid({ '/url': url ? 'invalid' : 'required' })
    // An omitted credential falls back to the stored one, so a form need not send the secret
    // again. An empty string is not omitted: it replaces the stored one, and `settings` then
    // reports nothing set.
    const credential = (takesPassword(service) ? body.password : body.api_key) ?? connections.get(service)?.credential
    return { mode, url, username, credential, checked_at: now() }
  }

  const tried = (service: ServiceId, { url, credential }: Connection) => testService(service, url, credential)

  function health(service: ServiceId): IntegrationHealth | undefined {
    const connection = connections.get(service)
    if (!connection || connection.mode === 'none') return
    const { mode, url, checked_at, admin_version } = connection
    const { compat, version, reason } = tried(service, connection)
    const row = { service, product: products[service].id, mode, ...(url && { url }), checked_at: iso(checked_at) }
    // No `compat` from the test means unreachable. For `requests` the reason picks the message:
    // `unreachable` keeps its name, and any other reason becomes `misconfigured`.
    if (!compat) {
      const seerr = `integration.seerr.${reason === 'unreachable' ? reason : 'misconfigured'}`
      const message_key = service === 'requests' ? seerr : 'integration.unreachable'
      return { ...row, reachable: false, compat: compatOf(service, undefined), message_key, params: { response: '' } }
    }
    const reached = { ...row, reachable: true, compat }
    // A detected version wins over the entered one. With neither the state is `needed`, with both
    // it is `ignored`, and with the entered one alone `compat` is worked out again from that.
    if (!admin_version) return version ? reached : { ...reached, admin_version_state: 'needed' }
    if (version) return { ...reached, admin_version, admin_version_state: 'ignored' }
    return { ...reached, compat: compatOf(service, admin_version), admin_version, admin_version_state: 'active' }
  }

  function settings(service: ServiceId): ServiceSettings {
    if (!isServiceId(service)) absent()
    const { mode, url, username, credential } = connections.get(service) ?? {}
    return {
      ...(mode && { mode }),
      ...(url && { url }),
      ...(username && { username }),
      api_key_set: !!credential && !takesPassword(service),
      password_set: !!credential && takesPassword(service),
    }
  }

  return {
    settings,
    health,
    /** The health of every service that is connected. */
    list: () => serviceIds.flatMap((service) => health(service) ?? []),
    test: (service: ServiceId, body: ServiceConnectionBody) => tried(service, connectionOf(service, body)),
    /** Of what is saved; nothing for a service that is not used. */
    testSaved(service: ServiceId) {
      const connection = connections.get(service)
      return connection && connection.mode !== 'none' ? tried(service, connection) : undefined
    },
    /** Whether or not it works. */
    save(service: ServiceId, body: ServiceConnectionBody): ServiceSettings {
      // `connectionOf` runs before the map is changed, so a refused body leaves the old
      // connection, whose credential it may also need. The new object replaces the old one whole,
      // dropping its `admin_version`.
      connections.set(service, connectionOf(service, body))
      return settings(service)
    },
    check(service: ServiceId, admin_version?: string): IntegrationHealth {
      // Changes the stored object in place. Without an `admin_version` the earlier one stays,
      // because `Object.assign` skips undefined.
      Object.assign(connections.get(service) ?? absent(), { checked_at: now() }, admin_version && { admin_version })
      return health(service) ?? absent()
    },
    credential: (service: ServiceId) => connections.get(service)?.credential,
    clear: () => connections.clear(),
  }
}
