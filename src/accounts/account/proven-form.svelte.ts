import { hasCode, type Message } from '#core/api/errors.ts'
import type { PasskeyAssertion } from '../records.ts'
import { isUnauthorized } from '../signin/checks.ts'
import { PanelState } from './panel.svelte.ts'
import { type AccountProof, PasskeyRefused, passkeyProof } from './proof.ts'
import type { Protection } from './protection.svelte.ts'

/** A change that the server makes only for who proves to own the account. */
export abstract class ProvenForm extends PanelState {
  open = $state(false)
  password = $state('')
  readonly protection: Protection

  constructor(protection: Protection) {
    super()
    this.protection = protection
  }

  get proof() {
    return this.protection.proof
  }

  /** Key of the text for a password that is not the account's. */
  protected abstract readonly wrongPassword: string
  /** Whether the input may be sent; shows what is wrong with it. */
  protected abstract check(): boolean
  protected abstract send(passkey?: PasskeyAssertion): Promise<Message | undefined>
  protected abstract refused(error: unknown): Message | undefined

  /** The proof as most requests carry it. */
  protected given = (passkey?: PasskeyAssertion): AccountProof =>
    passkey ? { passkey } : this.password ? { password: this.password } : {}

  start(): void {
    this.open = true
    this.clear()
  }

  cancel(): void {
    this.open = false
    this.password = ''
    this.failure = undefined
  }

  /** The prompt for a passkey comes last, when everything else is in order. */
  async submit(withPasskey = false): Promise<void> {
    if (this.busy || !this.check()) return
    const done = await this.change(
      async () => this.send(withPasskey ? await passkeyProof() : undefined),
      (error) => this.#explain(error, withPasskey),
    )
    if (done) this.cancel()
  }

  #explain(error: unknown, withPasskey: boolean): Message | undefined {
    if (error instanceof PasskeyRefused) return { key: 'auth.email.error.passkey' }
    if (isUnauthorized(error)) {
      const byPassword = this.proof === 'password' && !withPasskey
      return { key: byPassword ? this.wrongPassword : 'auth.email.error.passkey' }
    }
    if (!hasCode(error, 'reauth_required')) return this.refused(error)
    // The sign-in has grown old since the form was opened, which changes what it asks for.
    void this.protection.email.load()
    return { key: 'auth.email.error.reauth' }
  }
}
