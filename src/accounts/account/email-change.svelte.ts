/*
 * Sends the request to change the account's address, mails the confirmation again and withdraws a
 * waiting change. The inherited submit calls check, then send, and hands errors it cannot explain
 * itself to refused. A complaint about the typed address goes to problem, next to the field, and
 * other errors become the form's message.
 */
import { ApiError, type Message } from '#core/api/errors.ts'
import { session } from '#core/app/session.svelte.ts'
import { authApi } from '../api/auth.ts'
import { emailApi } from '../api/email.ts'
import { withStepUp } from '../protection/with-step-up.ts'
import type { PasskeyAssertion } from '../records.ts'
import { authErrorMessage, checkEmail } from '../signin/checks.ts'
import { ProvenForm } from './proven-form.svelte.ts'

/** The account's address: confirming it, and changing it by a link mailed to the new one. */
export class EmailChange extends ProvenForm {
  address = $state('')
  problem = $state.raw<Message>()
  protected readonly wrongPassword = 'auth.email.error.password'

  resendConfirmation = () =>
    this.change(async () => {
      await authApi().resendVerification()
      return { key: 'auth.account.resent' }
    }, authErrorMessage)

  /** Withdraws a change that waits for its confirmation. */
  withdraw = () =>
    this.change(async () => {
      await emailApi().cancel()
      await this.protection.email.load()
      return undefined
    }, authErrorMessage)

  override cancel(): void {
    super.cancel()
    this.problem = undefined
  }

  protected check(): boolean {
    this.problem = checkEmail(this.address)
    return !this.problem
  }

  protected async send(passkey?: PasskeyAssertion): Promise<Message> {
    const body = { new_email: this.address.trim(), ...this.given(passkey) }
    const { new_email: email } = await withStepUp(() => emailApi().request(body))
    // Not awaited: the request has succeeded, and its message need not wait for the status to be
    // read again.
    void this.protection.email.load()
    return { key: 'auth.email.sent', params: { email } }
  }

  protected refused(error: unknown): Message | undefined {
    const unfit = error instanceof ApiError && error.fields.some(({ field }) => field === '/new_email')
    if (!unfit) return authErrorMessage(error)
    // Spaces around it and case are ignored, so the current address in capitals gets the text for
    // an unchanged one.
    const same = this.address.trim().toLowerCase() === session.account?.email.toLowerCase()
    this.problem = { key: same ? 'auth.email.error.same' : 'auth.error.emailInvalid' }
    return
  }
}
