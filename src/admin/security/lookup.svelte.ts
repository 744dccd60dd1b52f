import { everyWhileVisible } from '#core/plain/every-while-visible.ts'
import { Attempt } from '#core/ui/attempt.svelte.ts'
import type { Draft } from '#core/ui/draft.svelte.ts'
import { Reading } from '#core/ui/reading.svelte.ts'
import { haltOf } from '../halt.ts'
import { geoipApi } from './api.ts'
import type { GeoipProvider, GeoipSettings } from './records.ts'
import { changeFailure, type GeoipForm, geoipBody } from './rules.ts'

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
      // Who has been refused is behind the console's note, which has it read again.
      const refused = haltOf(reading.error) !== undefined
      const due = reading.value?.enabled && !refused && !reading.loading && !attempt.busy
      return due ? reading.load() : undefined
    }, POLL_MS)
  }

  /** With another provider than the stored one the server would delete its key, so that is read first. */
  switchAlerts({ enabled }: GeoipSettings): Promise<boolean> {
    return this.#act(async () => {
      const { provider, account_id } = await this.#api.settings()
      this.reading.set(await this.#api.put({ enabled: !enabled, provider, account_id }))
      return 'admin.geoip.saved'
    })
  }

  /** With `instead` another provider is saved than the form says. */
  save(draft: Draft<GeoipSettings, GeoipForm>, instead?: GeoipProvider): Promise<boolean> {
    return this.#act(async () => {
      let current: GeoipSettings | undefined
      let notice = 'admin.geoip.saved'
      const read = async () => (current = await this.#api.settings())
      const saved = await draft.save(read, async (form) => {
        const body = geoipBody(current ?? (await read()), { ...form, provider: instead ?? form.provider })
        if (body.license_key) notice = 'admin.geoip.verified'
        return this.#api.put(body)
      })
      this.reading.set(saved)
      return notice
    })
  }

  refresh(): Promise<boolean> {
    return this.#act(async () => {
      await this.#api.refresh()
      return 'admin.geoip.queued'
    })
  }

  /** The action answers the key of what to say about its success. */
  #act(action: () => Promise<string>): Promise<boolean> {
    return this.attempt.change(async () => {
      // A poll that is on its way tells of the time before.
      this.reading.cancel()
      return { key: await action() }
    })
  }
}
