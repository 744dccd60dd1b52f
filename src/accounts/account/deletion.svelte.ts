import { ApiError, hasCode, type Message } from '#core/api/errors.ts'
import { errorMessage } from '#core/api/present.ts'
import { router } from '#core/app/router.svelte.ts'
import { session } from '#core/app/session.svelte.ts'
import { accountApi } from '../api/account.ts'
import type { PasskeyAssertion } from '../records.ts'
import { ProvenForm } from './proven-form.svelte.ts'

const MISMATCH = { key: 'account.delete.mismatch' }

/** Deletes the account once its address was typed. */
export class Deletion extends ProvenForm {
  email = $state('')
  protected readonly wrongPassword = 'auth.email.error.password'

  type(email: string): void {
    this.email = email
    this.failure = undefined
  }

  override cancel(): void {
    super.cancel()
    this.email = ''
  }

  protected check(): boolean {
    const matches = this.email.trim().toLowerCase() === (session.account?.email ?? '').toLowerCase()
    this.failure = matches ? undefined : MISMATCH
    return matches
  }

  protected async send(passkey?: PasskeyAssertion): Promise<undefined> {
    await accountApi().deleteAccount({ confirm_email: this.email.trim(), ...this.given(passkey) })
    // The next one could neither see nor remove them.
    await import('#offline/offline.svelte.ts').then(({ offline }) => offline.dropAccount()).catch(console.error)
    // In one turn: in between, the route guard would send a signed-in user back home.
    router.go('/signin', true)
    session.anonymous()
  }

  protected refused(error: unknown): Message {
    if (hasCode(error, 'last_admin')) return { key: 'account.delete.lastAdmin' }
    return error instanceof ApiError && error.status === 422 ? MISMATCH : errorMessage(error)
  }
}
