import { Creation } from '#core/api/creation.ts'
import type { Message } from '#core/api/errors.ts'
import { errorMessage, fieldErrors } from '#core/api/present.ts'
import { settled } from '#core/api/settled.ts'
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
  #creation = new Creation(async () => (await this.#api.oidcProviders()).items)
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
    const update = (id: string) => (form: OidcProviderForm) =>
      this.#api.updateOidcProvider(id, updateProviderBody(form))
    const saved = await this.saving.run(async () => {
      // Deleted by somebody else: the form keeps what it says, and the server why it cannot be saved.
      if (editing) await draft.save(() => this.#latest(editing), update(editing))
      else await this.#create(draft.form, update)
      this.close()
      await this.list.load()
    })
    // Somebody else may have taken the name.
    if (!saved) void this.list.load()
    return saved
  }

  #create(form: OidcProviderForm, update: (id: string) => (form: OidcProviderForm) => Promise<OidcProviderConfig>) {
    const body = createProviderBody(form)
    return this.#creation.make({
      known: this.list.value ?? [],
      isIt: ({ id }) => id === body.id,
      create: () => this.#api.createOidcProvider(body),
      amend: ({ id }) => update(id)(form),
    })
  }

  toggle(provider: OidcProviderConfig): Promise<void> {
    return this.#act(provider.id, async () => {
      const { enabled } = provider
      const latest = (await this.#latest(provider.id)) ?? provider
      await settled(
        () => this.#api.updateOidcProvider(provider.id, toggleProviderBody({ ...latest, enabled })),
        async () => {
          const now = await this.#latest(provider.id)
          return now?.enabled === enabled ? undefined : now
        },
      )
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
    const done = await this.#row.run(action)
    this.confirming = undefined
    if (done) await this.list.load()
  }
}
