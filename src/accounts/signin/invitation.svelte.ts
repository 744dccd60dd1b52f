import { ApiError, type Message } from '#core/api/client.ts'
import { errorMessage, fieldErrors } from '#core/api/present.ts'
import { router } from '#core/app/router.svelte.ts'
import { session } from '#core/app/session.svelte.ts'
import { i18n } from '#core/i18n/i18n.svelte.ts'
import { perTab } from '#core/plain/storage.ts'
import { holdFocus } from '#core/ui/in-place.ts'
import { authApi } from '../api/auth.ts'
import { recoveryApi } from '../api/recovery.ts'
import type { InviteLanding, SignInReply } from '../records.ts'
import { authErrorMessage, checkEmail, isUnauthorized, stripSpaces } from './checks.ts'
import { oidcErrorMessage } from './providers.ts'

/** Keeps the token through a reload and the way back from a provider. */
const INVITE_KEY = 'orvan.invite'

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
  failure = $state.raw<Message>()
  email = $state('')
  name = $state('')
  password = $state('')
  errors = $state.raw<FieldMessages>({})
  busy = $state(false)
  /** Where the proof of the address was sent. */
  sentTo = $state<string>()
  code = $state('')
  codeError = $state.raw<Message>()

  token = $state('')
  /** The account that this page has already created: an invitation is accepted only once. */
  #accepted: string | undefined
  #texts: Promise<unknown>

  constructor() {
    const given = router.query.get('token')
    const error = router.query.get('error')
    this.token = given ?? perTab.get(INVITE_KEY) ?? ''
    this.#texts = i18n.ensure('invite', 'server').catch(() => {})
    if (given) {
      perTab.set(INVITE_KEY, given)
      router.go('/invite', true)
    }
    void this.#open(error)
  }

  async #open(error: string | null): Promise<void> {
    await this.#texts
    if (!this.token) {
      this.dead = { key: 'error.not_found' }
      return
    }
    this.failure = oidcErrorMessage(error)
    await this.read()
  }

  async read(): Promise<void> {
    if (this.busy) return
    this.busy = true
    try {
      this.landing = await authApi().invite(this.token)
      this.dead = undefined
    } catch (error) {
      const told = error instanceof ApiError && error.status !== 0 && error.status !== 429
      this.dead = told ? errorMessage(error) : authErrorMessage(error)
      this.unread = !isRefused(error)
    }
    this.busy = false
  }

  get address(): string | undefined {
    return this.landing?.email_hint ? undefined : this.email.trim()
  }

  #emailError(): Message | undefined {
    return this.landing?.email_hint ? undefined : checkEmail(this.email)
  }

  async #run(action: () => Promise<void>): Promise<boolean> {
    const giveBackFocus = holdFocus()
    this.busy = true
    try {
      await action()
      return true
    } catch (error) {
      await this.#texts
      this.#refused(error)
      return false
    } finally {
      this.busy = false
      giveBackFocus()
    }
  }

  #refused(error: unknown): void {
    if (isRefused(error)) {
      this.landing = undefined
      this.dead = errorMessage(error)
      this.unread = false
    } else if (isUnauthorized(error)) this.failure = { key: 'auth.error.credentials' }
    else this.showFieldErrors(error, true)
  }

  /** Puts the server's complaints under their fields, anything else above the form. */
  showFieldErrors(error: unknown, withPassword = false): void {
    const fields = fieldErrors(error)
    this.errors = {
      email: fields['/email'],
      name: fields['/display_name'],
      password: withPassword ? fields['/password'] : undefined,
    }
    if (!Object.values(this.errors).some(Boolean)) this.failure = authErrorMessage(error)
  }

  async proveAddress(): Promise<void> {
    if (this.busy) return
    this.failure = undefined
    this.errors = { email: checkEmail(this.email) }
    if (this.errors.email) return
    const address = this.email.trim()
    await this.#run(async () => {
      await recoveryApi().proveInvite(this.token, address)
      this.sentTo = address
    })
  }

  /** The mailed code is itself an invitation, with the address proven. */
  async enterCode(): Promise<void> {
    if (this.busy) return
    this.failure = undefined
    const code = stripSpaces(this.code)
    this.codeError = code ? undefined : { key: 'auth.invite.verifyCodeRequired' }
    if (!code) return
    await this.#run(async () => {
      try {
        this.landing = await authApi().invite(code)
      } catch (error) {
        if (!(error instanceof ApiError) || error.status !== 404) throw error
        this.codeError = { key: 'auth.invite.verifyCodeBad' }
        return
      }
      this.token = code
      perTab.set(INVITE_KEY, code)
      this.sentTo = undefined
    })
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
    if (this.busy || !this.landing) return
    this.failure = undefined
    if (!this.check(true)) return
    const { password } = this
    const done = await this.#run(async () => {
      const auth = authApi()
      this.#accepted ??= (
        await auth.acceptInvite(this.token, {
          ...(this.address !== undefined && { email: this.address }),
          password,
          display_name: this.name.trim(),
          locale: i18n.locale,
        })
      ).email
      const answer = await auth.login(this.#accepted, password)
      if ('challenge' in answer) router.go('/signin')
      else this.joined(answer)
    })
    if (!done) this.password = ''
  }

  joined = (answer: SignInReply): void => {
    perTab.set(INVITE_KEY, null)
    session.signedIn(answer.account)
    router.go('/home', true)
  }
}
