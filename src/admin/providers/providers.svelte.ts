import type { Message } from '#core/api/errors.ts'
import { errorMessage, fieldErrors } from '#core/api/present.ts'
import { Attempt } from '#core/ui/attempt.svelte.ts'
import { Draft } from '#core/ui/draft.svelte.ts'
import { Reading } from '#core/ui/reading.svelte.ts'
import type { AdminApi } from '../api.ts'
import { Saving } from '../saving.svelte.ts'
import {
  createProviderBody,
  emptyProviderForm,
  type OidcProviderForm,
  providerFields,
  providerForm,
  toggleProviderBody,
  updateProviderBody,
} from './form.ts'
import type { OidcProviderConfig } from './records.ts'

/** The sign-in providers and the form of one of them. One change at a time, and the list is read again after each. */
export class Providers {
  readonly list = new Reading(async () => (await this.#api.oidcProviders()).items)
  readonly saving = new Saving(providerFields.map((field) => `/${field}`))

  /** Absent while the form is closed. */
  draft = $state.raw<Draft<OidcProviderConfig | undefined, OidcProviderForm>>()
  /** The provider of the form; empty for a new one. */
  editing = $state('')
  /** The provider that one more press deletes. */
  confirming = $state<string>()

  #api: AdminApi
  #row = new Attempt((error) => Object.values(fieldErrors(error))[0] ?? errorMessage(error))
  #rowId = $state('')

  constructor(api: AdminApi) {
    this.#api = api
  }

  get busy(): boolean {
    return this.saving.attempt.busy || this.#row.busy
  }

  get edited(): OidcProviderConfig | undefined {
    return this.list.value?.find(({ id }) => id === this.editing)
  }

  noticeOf(id: string): Message | undefined {
    return id === this.#rowId ? this.#row.failure : undefined
  }

  open(provider?: OidcProviderConfig): void {
    this.draft = new Draft(provider, (saved) => (saved ? providerForm(saved) : emptyProviderForm()))
    this.editing = provider?.id ?? ''
    this.saving.clear()
    this.#row.clear()
  }

  close(): void {
    this.draft = undefined
  }

  async save(): Promise<boolean> {
    const { draft, editing } = this
    if (!draft || this.busy) return false
    const saved = await this.saving.run(async () => {
      if (editing) {
        const latest = await this.#latest(editing)
        // Deleted by somebody else: the form keeps what it says, and the server why it cannot be saved.
        if (latest) draft.follow(latest)
        await this.#api.updateOidcProvider(editing, updateProviderBody(draft.form))
      } else await this.#api.createOidcProvider(createProviderBody(draft.form))
      this.close()
      await this.list.load()
    })
    // The name may be taken by an earlier try whose answer was lost, or somebody else has deleted the provider.
    if (!saved) void this.list.load()
    return saved
  }

  toggle(provider: OidcProviderConfig): Promise<void> {
    return this.#act(provider.id, async () => {
      const { enabled } = provider
      const latest = (await this.#latest(provider.id)) ?? provider
      await this.#api.updateOidcProvider(provider.id, toggleProviderBody({ ...latest, enabled }))
      // Saving its open form would switch it back.
      if (this.draft && this.editing === provider.id) this.draft.follow({ ...latest, enabled: !enabled })
    })
  }

  remove(id: string): Promise<void> {
    return this.#act(id, async () => {
      await this.#api.deleteOidcProvider(id)
      // Its form has nothing left to save.
      if (this.editing === id) this.close()
    })
  }

  async #latest(id: string): Promise<OidcProviderConfig | undefined> {
    return (await this.#api.oidcProviders()).items.find((provider) => provider.id === id)
  }

  async #act(id: string, action: () => Promise<unknown>): Promise<void> {
    if (this.busy) return
    this.#rowId = id
    await this.#row.run(action)
    this.confirming = undefined
    await this.list.load()
  }
}
