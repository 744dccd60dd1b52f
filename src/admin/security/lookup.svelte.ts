import { everyWhileVisible } from '#core/plain/every-while-visible.ts'
import { Attempt } from '#core/ui/attempt.svelte.ts'
import { Reading } from '#core/ui/reading.svelte.ts'
import { geoipApi } from './api.ts'
import type { GeoipBody, GeoipSettings } from './records.ts'
import { changeFailure } from './rules.ts'

const POLL_MS = 5000

/** How the server tells the country of a sign-in. */
export class CountryLookup {
  readonly reading = new Reading(() => this.#api.settings())
  readonly attempt = new Attempt(changeFailure)

  #api = geoipApi()

  /** Reads the settings, and follows the database while alerts are on. Answers how to stop. */
  start(): () => void {
    const { reading, attempt } = this
    void reading.load()
    return everyWhileVisible(() => {
      if (reading.value?.enabled && !reading.loading && !attempt.busy) void reading.load()
    }, POLL_MS)
  }

  switchAlerts({ enabled, provider, account_id }: GeoipSettings): Promise<boolean> {
    return this.save({ enabled: !enabled, provider, account_id })
  }

  save(body: GeoipBody): Promise<boolean> {
    const notice = body.license_key ? 'admin.geoip.verified' : 'admin.geoip.saved'
    return this.#act(notice, async () => this.reading.set(await this.#api.put(body)))
  }

  refresh(): Promise<boolean> {
    return this.#act('admin.geoip.queued', this.#api.refresh)
  }

  #act(key: string, action: () => Promise<unknown>): Promise<boolean> {
    return this.attempt.change(async () => {
      // A poll that is on its way tells of the time before.
      this.reading.cancel()
      await action()
      return { key }
    })
  }
}
