import { type ApiError, api, hasCode, type Message } from '#core/api/client.ts'
import { ensureServerTexts } from '#core/api/present.ts'
import { session } from '#core/app/session.svelte.ts'
import { Attempt } from '#core/ui/attempt.svelte.ts'
import { authApi } from '../api/auth.ts'
import type { CodeChallenge } from '../records.ts'
import { checkEmail, isUnauthorized } from './checks.ts'
import { handover } from './handover.ts'
import { oidcErrorMessage } from './providers.ts'
import { signInRefusal } from './refusal.ts'

const WRONG_CREDENTIALS: Message = { key: 'auth.error.credentials' }

/** What a sign-in still asks for: a mailed link to finish, a mailed code, or patience. */
export type SignInStep = string | CodeChallenge | ApiError

/** One visit of the sign-in screen, from the first letter to the session. */
export class SignInForm {
  email = $state(handover.email)
  password = $state('')
  emailError = $state.raw<Message>()
  passwordError = $state.raw<Message>()
  /** Why a provider sent the user back. */
  landingError = $state.raw<Message>()
  step = $state.raw<SignInStep>()
  passkeysOffered = $state(false)
  /** It is not known yet whether passkeys can be offered. */
  passkeysAsked = $state(false)

  /** With the password. What it says is also why a passkey failed: the form has one line for both. */
  readonly attempt = new Attempt((error) => this.#refused(error))
  /** Of its own, since a browser may wait for a passkey without end, and the password has to work meanwhile. */
  readonly passkey = new Attempt((error) => this.#passkeyFailed(error))
  /** The view has a hint for it. */
  readonly wrongCredentials = $derived(this.attempt.failure === WRONG_CREDENTIALS)

  /** Comes from an invitation that has just made the account. */
  readonly joined = handover.joined

  #autofill = new AbortController()

  constructor() {
    handover.joined = false
  }

  async landed(code: string): Promise<void> {
    await ensureServerTexts()
    this.landingError = oidcErrorMessage(code)
  }

  async submit(): Promise<void> {
    if (this.attempt.busy) return
    this.attempt.clear()
    this.emailError = checkEmail(this.email)
    this.passwordError = this.password ? undefined : { key: 'auth.error.passwordRequired' }
    if (this.emailError || this.passwordError) return
    await this.attempt.run(async () => {
      const answer = await authApi().login(this.email.trim(), this.password)
      if ('challenge' in answer) this.step = answer
      else session.signedIn(answer.account)
    })
    this.password = ''
  }

  /** Offers passkeys in the browser's autofill where it can, and behind a button. Silent where nothing works. */
  async offerPasskeys(): Promise<void> {
    let offered = false
    const offer = () => {
      offered = true
      this.passkeysOffered = true
      this.passkeysAsked = false
    }
    this.passkeysAsked = true
    try {
      const { autofillSignIn, beginSignIn } = await import('./passkeys.ts')
      if (!(await PublicKeyCredential.isConditionalMediationAvailable?.())) {
        await beginSignIn(api())
        return offer()
      }
      const answer = await autofillSignIn(api(), { signal: this.#autofill.signal, onReady: offer })
      if (answer) session.signedIn(answer.account)
    } catch (error) {
      this.passkeysAsked = false
      if (offered) await this.#passkeyFailed(error)
    }
  }

  async usePasskey(): Promise<void> {
    if (this.passkey.busy) return
    // A browser serves one passkey request at a time.
    this.#autofill.abort()
    this.attempt.clear()
    await this.passkey.run(async () => {
      const { signInWithPasskey } = await import('./passkeys.ts')
      const { account } = await signInWithPasskey(api())
      session.signedIn(account)
    })
  }

  /** The screen is left. */
  end(): void {
    this.#autofill.abort()
    handover.email = session.status === 'signedIn' ? '' : this.email
  }

  async #passkeyFailed(error: unknown): Promise<undefined> {
    const cancelled = error instanceof Error && error.name === 'PasskeyCancelled'
    if (!cancelled) this.attempt.failure = await this.#refused(error)
  }

  async #refused(error: unknown): Promise<Message> {
    if (isUnauthorized(error)) return WRONG_CREDENTIALS
    if (hasCode(error, 'signin_delayed')) this.step = error
    return signInRefusal(error)
  }
}
