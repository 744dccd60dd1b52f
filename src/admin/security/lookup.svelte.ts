import { everyWhileVisible } from '#core/plain/every-while-visible.ts'
import { Attempt } from '#core/ui/attempt.svelte.ts'
import type { Draft } from '#core/ui/draft.svelte.ts'
import { Reading } from '#core/ui/reading.svelte.ts'
import { geoipApi } from './api.ts'
import type { GeoipSettings } from './records.ts'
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
      if (reading.value?.enabled && !reading.loading && !attempt.busy) void reading.load()
    }, POLL_MS)
  }

  /** With another provider than the stored one the server would delete its key, so that is read first. */
  switchAlerts({ enabled }: GeoipSettings): Promise<boolean> {
    return this.#act('admin.geoip.saved', async () => {
      const { provider, account_id } = await this.#api.settings()
      this.reading.set(await this.#api.put({ enabled: !enabled, provider, account_id }))
    })
  }

  save(draft: Draft<GeoipSettings, GeoipForm>): Promise<boolean> {
    const notice = draft.form.key ? 'admin.geoip.verified' : 'admin.geoip.saved'
    return this.#act(notice, async () => {
      let current: GeoipSettings | undefined
      const read = async () => (current = await this.#api.settings())
      await draft.save(read, async (form) => {
        const saved = await this.#api.put(geoipBody(current ?? (await read()), form))
        this.reading.set(saved)
        return saved
      })
    })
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
