/*
 * Checks the new password and its repetition, sends them with the proof, and copes with a request
 * whose answer got lost. In that case the server is asked whether the new password already works,
 * by a step-up with it. What was sent stays in #unanswered until a try succeeds, so that the next
 * submit can ask first.
 */
import type { Message } from '#core/api/errors.ts'
import { errorMessage } from '#core/api/present.ts'
import { settled } from '#core/api/settled.ts'
import { accountApi } from '../api/account.ts'
import { securityApi } from '../api/security.ts'
import type { PasskeyAssertion } from '../records.ts'
import { checkNewPassword, isUnauthorized } from '../signin/checks.ts'
import { ProvenForm } from './proven-form.svelte.ts'

/** Whether it is the account's by now. */
const isPassword = (password: string): Promise<boolean> =>
  securityApi()
    .stepUp({ password })
    .then(
      () => true,
      (error) => !isUnauthorized(error) && Promise.reject(error),
    )

/** Changes the password or gives the account its first one. */
export class PasswordChange extends ProvenForm {
  next = $state('')
  again = $state('')
  keepOthers = $state(false)
  problems = $state.raw<ReturnType<typeof checkNewPassword>>({})
  protected readonly wrongPassword = 'account.password.wrong'
  /** Was sent without an answer. */
  #unanswered: string | undefined

  type(field: 'next' | 'again', text: string): void {
    this[field] = text
    // Both fields are judged together, so an edit of either clears the complaints about both.
    this.problems = {}
  }

  override cancel(): void {
    super.cancel()
    this.next = ''
    this.again = ''
    this.keepOthers = false
    this.problems = {}
  }

  protected check(): boolean {
    this.problems = checkNewPassword(this.next, this.again)
    return Object.keys(this.problems).length === 0
  }

  protected async send(passkey?: PasskeyAssertion): Promise<Message> {
    // Held fast, so that the request and the question after it are about the same password even if
    // the field is edited meanwhile.
    const { next } = this
    const change = () =>
      accountApi().changePassword({
        new_password: next,
        sign_out_others: !this.keepOthers,
        ...(this.proof === 'password' && { current_password: this.password }),
        ...(passkey && { passkey }),
      })
    const find = async () => {
      // Noted before asking, because the question can fail as well. Submitting the same password
      // again then starts with find.
      this.#unanswered = next
      // The count of ended sign-ins was lost with the answer; 0 leads to the plain text.
      return (await isPassword(next)) ? { ended_sessions: 0 } : undefined
    }
    // The old one would be refused if the last try has changed it after all.
    const found = this.#unanswered === next ? await find() : undefined
    const { ended_sessions: n } = found ?? (await settled(change, find))
    this.#unanswered = undefined
    void this.protection.load()
    return n > 0 ? { key: 'account.password.doneOthers', params: { n } } : { key: 'account.password.done' }
  }

  protected refused = errorMessage
}
