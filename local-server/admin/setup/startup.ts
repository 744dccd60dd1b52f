/*
 * Derives each service's startup state from the elapsed milliseconds alone, so nothing is stored
 * between calls.
 */
import { serviceProducts } from '#admin/services/tables.ts'
import type { StartupEntry } from '#admin/setup/records.ts'
import type { Services } from '../integrations/services.ts'

/** The services come up one after another, each taking as long. */
const APART_MS = 400
const START_MS = 1500

export function startupOf(services: Services, elapsed: number): StartupEntry[] {
  return services.list().map(({ service, reachable }, i) => {
    // At 1000 ms the first three services are starting (1000, 600 and 200) and the fourth, at
    // -200, is pending.
    const running = elapsed - i * APART_MS
    if (running < START_MS) return { service, state: running > 0 ? 'starting' : 'pending' }
    if (reachable) return { service, state: 'ready' }
    // No saved test result counts as unreachable.
    const why = services.testSaved(service)?.reason === 'unauthorized' ? 'unauthorized' : 'unreachable'
    const params = { service: serviceProducts[service].product }
    return { service, state: 'failed', message_key: `setup.startup.${why}`, params }
  })
}
