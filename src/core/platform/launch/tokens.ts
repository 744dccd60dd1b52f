import { isEnvelope } from '../../api/client.ts'
import type { BearerTokens } from '../../api/records.ts'
import { API_PREFIX, CLIENT, serverBase } from '../../app/server.ts'
import { withDeadline } from '../../plain/deadline.ts'
import { pictureGrant } from '../../plain/picture-address.ts'
import { shellLink } from '../native-shell.ts'
import type { NativeSession, SecretStore } from '../platform.ts'
import { ignore } from '../storage/errors.ts'

const MARGIN_MS = 30_000
/** Generous: a refresh token works once, so an answer that is given up on costs the sign-in. */
const EXCHANGE_MS = 60_000

/** Who holds the tokens of a sign-in and renews them: the shell or the page. */
export abstract class Tokens {
  /** The one that requests carry now. */
  access: string | undefined

  abstract get signedIn(): boolean
  /** Loads what was kept; what cannot be read counts as no sign-in. */
  abstract restore(): Promise<void>
  abstract take(tokens: BearerTokens): Promise<void>
  abstract clear(): Promise<void>
  /** Before a request. False when a renewal was due and could not be had just now. */
  abstract freshen(): Promise<boolean>
  /** After the server has refused the token that was sent. */
  abstract replace(refused: string | undefined): Promise<unknown>

  protected use(access?: string, imageGrant?: string): void {
    this.access = access
    shellLink.img = pictureGrant(imageGrant)
  }
}

export class NativeTokens extends Tokens {
  readonly #native: NativeSession
  #signedIn = false

  constructor(native: NativeSession) {
    super()
    this.#native = native
  }

  get signedIn(): boolean {
    return this.#signedIn
  }

  async restore(): Promise<void> {
    this.#signedIn = (await this.#native.state().catch(ignore))?.signedIn ?? false
  }

  async take(tokens: BearerTokens): Promise<void> {
    await this.#native.signIn(tokens)
    this.#hold(tokens.access_token, tokens.image_grant)
  }

  async clear(): Promise<void> {
    this.#hold()
    await this.#native.signOut().catch(ignore)
  }

  freshen(): Promise<boolean> {
    return this.#ask()
  }

  async replace(refused: string | undefined): Promise<void> {
    if (refused) await this.#ask(refused)
  }

  async #ask(refused?: string): Promise<boolean> {
    try {
      const given = await this.#native.credentials(false, refused, serverBase())
      this.#hold(given?.token, given?.image_grant)
      return true
    } catch {
      return false
    }
  }

  #hold(access?: string, imageGrant?: string): void {
    this.#signedIn = access !== undefined
    this.use(access, imageGrant)
  }
}

export interface PageTokensOptions {
  secrets: SecretStore
  /** Of the secret that holds the refresh token. */
  name: string
  now: () => number
  fetch: typeof fetch
}

export class PageTokens extends Tokens {
  readonly #options: PageTokensOptions
  #refresh: string | undefined
  #expiry = 0
  /** The key store refused the newest refresh token; the one in it is used up. */
  #unsaved = false
  #renewal: Promise<boolean> | undefined

  constructor(options: PageTokensOptions) {
    super()
    this.#options = options
  }

  get signedIn(): boolean {
    return !!(this.access || this.#refresh)
  }

  async restore(): Promise<void> {
    const { secrets, name } = this.#options
    this.#refresh = (await secrets.get(name).catch(ignore)) || undefined
  }

  async take({ access_token, refresh_token, expires_in_s, image_grant }: BearerTokens): Promise<void> {
    this.use(access_token, image_grant)
    this.#expiry = this.#options.now() + expires_in_s * 1000
    this.#refresh = refresh_token
    await this.#save(refresh_token)
  }

  async clear(): Promise<void> {
    const { secrets, name } = this.#options
    this.use()
    this.#refresh = undefined
    await secrets.delete(name).catch(ignore)
  }

  async freshen(): Promise<boolean> {
    if (!this.#refresh) return true
    if (!this.access || this.#expiry - this.#options.now() < MARGIN_MS) return (await this.renew()) || !this.signedIn
    if (this.#unsaved) void this.#save(this.#refresh)
    return true
  }

  async replace(refused: string | undefined): Promise<void> {
    // Another request may have met the same refusal first.
    if (this.#renewal || refused === this.access) await this.renew()
  }

  /** Everybody shares one: a refresh token works once. */
  renew(): Promise<boolean> {
    this.#renewal ??= this.exchange().finally(() => {
      this.#renewal = undefined
    })
    return this.#renewal
  }

  async exchange(): Promise<boolean> {
    const refresh_token = this.#refresh
    if (!refresh_token) return false
    const { fetch } = this.#options
    const { answer, body } = await withDeadline(async (signal) => {
      const answer = await fetch(`${serverBase()}${API_PREFIX}/auth/refresh`, {
        method: 'POST',
        credentials: 'omit',
        redirect: 'manual',
        signal,
        headers: { 'Content-Type': 'application/json', 'X-Orvan-Client': CLIENT },
        body: JSON.stringify({ refresh_token }),
      })
      return { answer, body: await answer.json() }
    }, EXCHANGE_MS).catch(() => ({ answer: undefined, body: undefined }))

    // After a sign-out or a new sign-in the answer is about a past one.
    if (!answer || this.#refresh !== refresh_token) return false
    // Without the envelope it is a proxy that refuses, not the server.
    if ([401, 403].includes(answer.status) && isEnvelope(body)) await this.clear()
    if (!answer.ok || typeof body?.access_token !== 'string') return false
    await this.take(body)
    return true
  }

  async #save(token: string): Promise<void> {
    const { secrets, name } = this.#options
    this.#unsaved = false
    await secrets.set(name, token).catch(() => {
      this.#unsaved = true
    })
  }
}
