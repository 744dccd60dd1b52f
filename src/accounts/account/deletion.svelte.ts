import { ApiError, hasCode, type Message } from '#core/api/errors.ts'
import { errorMessage } from '#core/api/present.ts'
import { settled } from '#core/api/settled.ts'
import { router } from '#core/app/router.svelte.ts'
import { session } from '#core/app/session.svelte.ts'
import { viewer } from '#core/app/viewer.svelte.ts'
import { accountApi } from '../api/account.ts'
import type { PasskeyAssertion } from '../records.ts'
import { ProvenForm } from './proven-form.svelte.ts'

const MISMATCH = { key: 'account.delete.mismatch' }

/** An account that is gone has ended its sign-in. */
async function hasEnded(): Promise<true | undefined> {
  const isKnown = await session.refresh()
  if (session.status === 'anonymous') return true
  if (!isKnown) throw new Error('the server cannot say who is signed in')
  return undefined
}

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
    // The end of the sign-in may be heard of before the answer.
    const { account } = viewer
    const send = async (): Promise<true> => {
      await accountApi().deleteAccount({ confirm_email: this.email.trim(), ...this.given(passkey) })
      return true
    }
    await settled(send, hasEnded)
    // The next one could neither see nor remove them.
    await import('#offline/offline.svelte.ts').then(({ offline }) => offline.dropAccount(account)).catch(console.error)
    // In one turn: in between, the route guard would send a signed-in user back home.
    router.go('/signin', true)
    session.anonymous()
  }

  protected refused(error: unknown): Message {
    if (hasCode(error, 'last_admin')) return { key: 'account.delete.lastAdmin' }
    return error instanceof ApiError && error.status === 422 ? MISMATCH : errorMessage(error)
  }
}
