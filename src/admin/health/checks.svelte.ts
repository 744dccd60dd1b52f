import { ApiError } from '#core/api/errors.ts'
import { errorMessage } from '#core/api/present.ts'
import { Attempt } from '#core/ui/attempt.svelte.ts'
import { haltOf } from '../halt.ts'
import type { ServiceId } from '../services/records.ts'
import type { AdminStore } from '../store.svelte.ts'

/** Checking a service again, or confirming its version: one row at a time. */
export class ServiceChecks {
  readonly attempt = new Attempt()
  /** The service that `attempt` speaks of. */
  service = $state<ServiceId>()
  /** The service whose confirmed version is being changed. */
  editing = $state<ServiceId>()

  #store: Pick<AdminStore, 'api' | 'integrations'>

  constructor(store: Pick<AdminStore, 'api' | 'integrations'>) {
    this.#store = store
  }

  recheckIntegration(service: ServiceId, version?: string): Promise<boolean> {
    const { api, integrations } = this.#store
    return this.attempt.run(
      async () => {
        this.service = service
        const fresh = await (version ? api.setIntegrationVersion(service, version) : api.checkIntegration(service))
        if (version || fresh.admin_version_state !== 'active') this.editing = undefined
        integrations.update(({ items }) => ({ items: items.map((item) => (item.service === service ? fresh : item)) }))
      },
      (error) => {
        const outdated = version && error instanceof ApiError && error.status === 409
        // If the refusal was about rights, this read halts the console.
        if (outdated || haltOf(error)) void integrations.reload()
        return errorMessage(error)
      },
    )
  }
}
