/*
 * Keeps the list of saved cleanup rules in step with the server without rereading it after each
 * change. `reading` holds the list, `attempt` runs the changes and words their failures, and
 * `#change` puts the server's answer into the list. An edit is applied only after its request has
 * succeeded, so a refused one leaves the list as it was.
 */
import { Creation } from '#core/api/creation.ts'
import type { Message } from '#core/api/errors.ts'
import { errorMessage } from '#core/api/present.ts'
import { isSo } from '#core/api/settled.ts'
import { Attempt } from '#core/ui/attempt.svelte.ts'
import { Reading } from '#core/ui/reading.svelte.ts'
import type { CleanupApi } from '../api.ts'
import { wordFailure } from '../failure.ts'
import type { CleanupRule, CleanupRuleBody } from '../records.ts'
import { ruleUpdateBody } from './rule-bodies.ts'

/** The saved rules: read once, and changed by the answers to what is done with them. */
export class RuleList {
  readonly reading = new Reading(async () => (await this.api.rules()).items)
  readonly attempt = new Attempt(wordFailure)
  readonly #creation = new Creation(async () => (await this.api.rules()).items)

  constructor(readonly api: CleanupApi) {}

  get error(): Message | undefined {
    return this.reading.failed ? errorMessage(this.reading.error) : undefined
  }

  readonly retry = (): void => {
    this.attempt.clear()
    void this.reading.load()
  }

  create(body: CleanupRuleBody): Promise<boolean> {
    return this.attempt.change(async () => {
      // Creation is given the rules that existed beforehand, so an older rule can be told from the
      // one being made. If the list has not been read, they are fetched first.
      const stored = await this.#creation.make({
        known: this.reading.value ?? (await this.api.rules()).items,
        // The id is not known before the server answers, so a rule is recognised by its name and
        // view; `amend` then updates it if other values differ from the body.
        isIt: ({ name, view }) => name === body.name && view === body.view,
        create: () => this.api.createRule(body),
        amend: (rule) => (isSo(rule, body) ? rule : this.api.updateRule(rule.id, body)),
      })
      // Filtering by id first keeps a rule from appearing twice if it was already in the list.
      this.#change((rules) => [...rules.filter(({ id }) => id !== stored.id), stored])
      return { key: 'admin.settings.saved' }
    })
  }

  toggle(rule: CleanupRule): Promise<boolean> {
    return this.attempt.run(async () => {
      // The whole rule is sent with `enabled` reversed, and the stored answer then takes its place
      // in the list.
      const stored = await this.api.updateRule(rule.id, ruleUpdateBody(rule, { enabled: !rule.enabled }))
      this.#change((rules) => rules.map((each) => (each.id === rule.id ? stored : each)))
    })
  }

  remove(rule: CleanupRule): Promise<boolean> {
    return this.attempt.run(async () => {
      await this.api.deleteRule(rule.id)
      this.#change((rules) => rules.filter(({ id }) => id !== rule.id))
    })
  }

  #change(edit: (rules: CleanupRule[]) => CleanupRule[]): void {
    const rules = this.reading.value
    // A list of the new rule alone would look complete while others go on deleting titles.
    if (rules) this.reading.set(edit(rules))
    else void this.reading.load()
  }
}
