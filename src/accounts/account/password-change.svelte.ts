import type { Message } from '#core/api/errors.ts'
import { errorMessage } from '#core/api/present.ts'
import { accountApi } from '../api/account.ts'
import type { PasskeyAssertion } from '../records.ts'
import { checkNewPassword } from '../signin/checks.ts'
import { ProvenForm } from './proven-form.svelte.ts'

/** Changes the password or gives the account its first one. */
export class PasswordChange extends ProvenForm {
  next = $state('')
  again = $state('')
  keepOthers = $state(false)
  problems = $state.raw<ReturnType<typeof checkNewPassword>>({})
  protected readonly wrongPassword = 'account.password.wrong'

  type(field: 'next' | 'again', text: string): void {
    this[field] = text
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
    const { ended_sessions: n } = await accountApi().changePassword({
      new_password: this.next,
      sign_out_others: !this.keepOthers,
      ...(this.proof === 'password' && { current_password: this.password }),
      ...(passkey && { passkey }),
    })
    void this.protection.load()
    return n > 0 ? { key: 'account.password.doneOthers', params: { n } } : { key: 'account.password.done' }
  }

  protected refused = errorMessage
}
