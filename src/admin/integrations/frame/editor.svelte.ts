import { ApiError, type Message } from '#core/api/errors.ts'
import { errorMessage, fieldErrors } from '#core/api/present.ts'
import { say } from '#core/i18n/i18n.svelte.ts'
import { Attempt } from '#core/ui/attempt.svelte.ts'
import type { Draft } from '#core/ui/draft.svelte.ts'
import { AdminDoc } from '../../doc.svelte.ts'
import type { ServiceCheck } from '../../services/records.ts'
import type { IntegrationsApi } from '../api.ts'
import type { MailTest } from '../records.ts'
import type { IntegrationListRow } from '../rows.ts'

/** What every editor is given. */
export interface EditorProps {
  api: IntegrationsApi
  row?: IntegrationListRow | undefined
  /** Called after a change, so that the state beside the title follows. */
  changed: () => void
}

/** Those of the controls that cannot be marked. */
const choices = ['/mode', '/provider', '/security', '/channel', '/enabled']

interface Source<Settings> {
  read(): Promise<Settings>
  /** Fills the form: after the load, and after each save. */
  apply?(settings: Settings): void
  changed(): void
}

/** One editor page: its settings, one request at a time, and what may be said about the form as it stands. */
export class IntegrationEditor<Settings = unknown> {
  readonly doc: AdminDoc<Settings>
  /** Of the values that stand in the form. */
  check = $state.raw<ServiceCheck>()
  providerError = $state<string>()
  /** The last failure was a conflict: the previous settings stay in force. */
  kept = $state(false)
  saved = $state(false)
  dirty = $state(false)
  /** The answer would overwrite what is typed now, so the form is read-only. */
  saving = $state(false)
  /** Counts the saves. */
  saves = $state(0)
  /** Counts what the server has written to the audit log for this page. */
  auditEpoch = $state(0)

  /** Why the server refused fields, by the pointer of each. */
  #fields = $state.raw<Record<string, Message>>({})
  #source: Source<Settings>
  #attempt = new Attempt()
  #edits = 0

  constructor(source: Source<Settings>) {
    this.#source = source
    this.doc = new AdminDoc(async () => {
      const settings = await source.read()
      source.apply?.(settings)
      return settings
    })
  }

  get settings(): Settings | undefined {
    return this.doc.data
  }

  get pending(): boolean {
    return this.#attempt.busy
  }

  get testing(): boolean {
    return this.pending && !this.saving
  }

  get failure(): Message | undefined {
    return this.#attempt.failure
  }

  errorAt(pointer: string): string | undefined {
    const message = this.#fields[pointer]
    return message && say(message)
  }

  /** For every edit of a field. */
  touch(): void {
    this.#edits++
    this.#attempt.clear()
    this.#fields = {}
    this.check = undefined
    this.providerError = undefined
    this.saved = false
    this.dirty = true
  }

  /** However it ends, it says nothing about a form that was edited meanwhile. */
  async test(request: () => Promise<MailTest | ServiceCheck>): Promise<void> {
    this.#fields = {}
    const edits = this.#edits
    const stale = () => edits !== this.#edits
    await this.#attempt.run(
      async () => {
        const answer = await request()
        if (stale()) return
        const { connection, provider_error } = 'connection' in answer ? answer : { connection: answer }
        this.check = connection
        this.providerError = provider_error
      },
      (error) => (stale() ? undefined : this.#refused(error)),
    )
  }

  /** Like `test`, for a form whose whole is saved: on top of what others have saved since it was opened. */
  testLatest(request: () => Promise<MailTest | ServiceCheck>): Promise<void> {
    return this.test(async () => {
      await this.doc.latest()
      return request()
    })
  }

  /** For whatever the server writes to its audit log. Answers whether it went through. */
  async write(task: () => Promise<unknown>): Promise<boolean> {
    this.#fields = {}
    const written = await this.#attempt.run(task, (error) => this.#refused(error))
    if (written) this.auditEpoch++
    return written
  }

  save(request: () => Promise<Settings>): Promise<boolean> {
    return this.write(async () => {
      this.saving = true
      this.saved = false
      const settings = await request().finally(() => (this.saving = false))
      this.doc.data = settings
      this.#source.apply?.(settings)
      this.check = undefined
      this.dirty = false
      this.saved = true
      this.saves++
      this.#source.changed()
    })
  }

  /** Saves a form that `testLatest` has tested, just as it passed. */
  saveTested<Form extends object>(
    draft: Draft<Settings | undefined, Form>,
    send: (form: Form) => Promise<Settings>,
  ): Promise<boolean> {
    return this.save(() => draft.saveAsIs(() => this.doc.latest(), send))
  }

  /** Saves a form that was never tested as a whole, on top of what others have saved since. */
  saveDraft<Form extends object>(
    draft: Draft<Settings | undefined, Form>,
    send: (form: Form) => Promise<Settings>,
  ): Promise<boolean> {
    return this.save(() => draft.save(() => this.doc.latest(), send))
  }

  #refused(error: unknown): Message {
    this.kept = error instanceof ApiError && error.status === 409
    this.check = undefined
    this.#fields = fieldErrors(error)
    const unmarked = choices.map((pointer) => this.#fields[pointer]).find(Boolean)
    return unmarked ?? errorMessage(error)
  }
}
