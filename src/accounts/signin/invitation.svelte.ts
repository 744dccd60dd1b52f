import { ApiError, hasCode, type Message } from '#core/api/client.ts'
import { isLost } from '#core/api/errors.ts'
import { errorMessage, fieldErrors } from '#core/api/present.ts'
import { router } from '#core/app/router.svelte.ts'
import { session } from '#core/app/session.svelte.ts'
import { i18n } from '#core/i18n/i18n.svelte.ts'
import { perTab } from '#core/plain/storage.ts'
import { Attempt } from '#core/ui/attempt.svelte.ts'
import { authApi } from '../api/auth.ts'
import { recoveryApi } from '../api/recovery.ts'
import type { InviteLanding, SignInReply } from '../records.ts'
import { authErrorMessage, checkEmail, stripSpaces } from './checks.ts'
import { handover } from './handover.ts'
import { oidcErrorMessage } from './providers.ts'

/** Keeps the token through a reload and the way back from a provider. */
const INVITE_KEY = 'orvan.invite'
/** Phones drop the tab while people look into their mailbox for the code. */
const SENT_KEY = 'orvan.invite.sent'

const MIN_PASSWORD = 8

interface FieldMessages {
  email?: Message | undefined
  name?: Message | undefined
  password?: Message | undefined
}

/** The invitation does not exist, is over, or is somebody else's. */
const isRefused = (error: unknown) => error instanceof ApiError && [403, 404, 410].includes(error.status)

/** One invitation, from its link to the new account. */
export class Invitation {
  landing = $state.raw<InviteLanding>()
  /** Why the invitation cannot be used. */
  dead = $state.raw<Message>()
  /** The server did not say anything about the invitation, so another try may show it. */
  unread = $state(false)
  #sentTo = $state(perTab.get(SENT_KEY) ?? undefined)
  sentAgain = $state(false)
  email = $state(this.#sentTo ?? '')
  name = $state('')
  password = $state('')
  errors = $state.raw<FieldMessages>({})
  code = $state('')
  codeError = $state.raw<Message>()
  readonly attempt = new Attempt((error) => this.#refused(error))

  token = $state('')
  /** The address of an account that may exist: the answer that would have told was lost. */
  #unsure: string | undefined
  #texts: Promise<unknown>
  /** Why a provider sent the user back. */
  #sentBack = router.query.get('error')

  constructor() {
    const given = router.query.get('token')
    if (given && given !== perTab.get(INVITE_KEY)) this.sentTo = undefined
    this.token = given ?? perTab.get(INVITE_KEY) ?? ''
    this.#texts = i18n.ensure('invite', 'server').catch(() => {})
    if (given) {
      perTab.set(INVITE_KEY, given)
      router.go('/invite', true)
    }
    void this.#open()
  }

  async #open(): Promise<void> {
    await this.#texts
    if (this.token) await this.read()
    else this.dead = { key: 'error.not_found' }
  }

  async read(): Promise<void> {
    const isRead = await this.attempt.run(
      async () => {
        this.landing = await authApi().invite(this.token)
        this.dead = undefined
      },
      (error) => this.#notRead(error),
    )
    if (isRead) this.attempt.failure = oidcErrorMessage(this.#sentBack)
  }

  #notRead(error: unknown): undefined {
    const told = error instanceof ApiError && error.status !== 0 && error.status !== 429
    this.dead = told ? errorMessage(error) : authErrorMessage(error)
    this.unread = !isRefused(error)
  }

  /** Where the proof of the address was sent. */
  get sentTo(): string | undefined {
    return this.#sentTo
  }
  set sentTo(address: string | undefined) {
    this.#sentTo = address
    this.sentAgain = false
    perTab.set(SENT_KEY, address)
  }

  get address(): string | undefined {
    return this.landing?.email_hint ? undefined : this.email.trim()
  }

  #emailError(): Message | undefined {
    return this.landing?.email_hint ? undefined : checkEmail(this.email)
  }

  async #refused(error: unknown): Promise<Message | undefined> {
    await this.#texts
    if (!isRefused(error)) return this.showFieldErrors(error, true)
    this.landing = undefined
    this.dead = errorMessage(error)
    this.unread = false
    return
  }

  /** Puts the server's complaints under their fields; anything else is answered, and belongs above the form. */
  showFieldErrors(error: unknown, withPassword = false): Message | undefined {
    const fields = fieldErrors(error)
    this.errors = {
      email: fields['/email'],
      name: fields['/display_name'],
      password: withPassword ? fields['/password'] : undefined,
    }
    return Object.values(this.errors).some(Boolean) ? undefined : authErrorMessage(error)
  }

  async proveAddress(): Promise<void> {
    if (this.attempt.busy) return
    this.attempt.clear()
    this.errors = { email: checkEmail(this.email) }
    if (this.errors.email) return
    const address = this.email.trim()
    const again = this.sentTo !== undefined
    this.sentAgain = false
    // Of the mail before, and refused.
    if (this.codeError) this.code = ''
    this.codeError = undefined
    await this.attempt.run(async () => {
      await recoveryApi().proveInvite(this.token, address)
      this.sentTo = address
      this.sentAgain = again
      if (again) i18n.want('recovery')
    })
  }

  /** The mailed code is itself an invitation, with the address proven. */
  async enterCode(): Promise<void> {
    if (this.attempt.busy) return
    this.attempt.clear()
    const code = stripSpaces(this.code)
    this.codeError = code ? undefined : { key: 'auth.invite.verifyCodeRequired' }
    if (!code) return
    await this.attempt.run(
      async () => {
        this.landing = await authApi().invite(code)
        this.token = code
        perTab.set(INVITE_KEY, code)
        this.sentTo = undefined
      },
      (error) => this.#codeRefused(error),
    )
  }

  #codeRefused(error: unknown): Promise<Message | undefined> | undefined {
    if (!(error instanceof ApiError) || error.status !== 404) return this.#refused(error)
    this.codeError = { key: 'auth.invite.verifyCodeBad' }
    return
  }

  /** Checks what every way of joining needs; the password only where there is one. */
  check(withPassword: boolean): boolean {
    this.errors = {
      email: this.#emailError(),
      name: this.name.trim() ? undefined : { key: 'auth.invite.nameRequired' },
      password: withPassword && this.password.length < MIN_PASSWORD ? { key: 'auth.error.passwordShort' } : undefined,
    }
    return !Object.values(this.errors).some(Boolean)
  }

  async signUp(): Promise<void> {
    if (this.attempt.busy || !this.landing) return
    this.attempt.clear()
    if (!this.check(true)) return
    const { password } = this
    const done = await this.attempt.run(async () => {
      if (this.#unsure && (await this.#signIn(this.#unsure, password))) return
      const email = await this.#accept(password)
      if (await this.#signIn(email, password)) return
      Object.assign(handover, { email, joined: true })
      router.go('/signin')
    })
    if (!done) this.password = ''
  }

  /** Answers the address of the account. */
  async #accept(password: string): Promise<string> {
    const { address } = this
    try {
      const account = await authApi().acceptInvite(this.token, {
        ...(address !== undefined && { email: address }),
        password,
        display_name: this.name.trim(),
        locale: i18n.locale,
      })
      return account.email
    } catch (error) {
      // Used by the first try, whose answer was lost.
      if (this.#unsure && hasCode(error, 'invite_used')) return this.#unsure
      if (isLost(error)) this.#unsure = address ?? this.landing?.email_hint
      throw error
    }
  }

  /** Answers whether it worked: the sign-in page says why not, and asks for a mailed code. */
  async #signIn(email: string, password: string): Promise<boolean> {
    const answer = await authApi()
      .login(email, password)
      .catch(() => undefined)
    if (!answer || 'challenge' in answer) return false
    this.joined(answer)
    return true
  }

  joined = (answer: SignInReply): void => {
    perTab.set(INVITE_KEY, null)
    session.signedIn(answer.account)
    router.go('/home', true)
  }
}
