import { codeOf, refusedProofs } from '../../api/client.ts'
import type { BearerTokens } from '../../api/records.ts'
import { keepTraits, traitsOf } from '../../api/traits.ts'
import { serverBase } from '../../app/server.ts'
import { randomId } from '../../plain/random-id.ts'
import { keep, readKept } from '../../plain/storage.ts'
import { secretNames } from '../native/save-server.ts'
import { shellLink } from '../native-shell.ts'
import type { NativeSession, SecretStore } from '../platform.ts'
import { ignore } from '../storage/errors.ts'
import { NativeTokens, PageTokens, type Tokens } from './tokens.ts'

type Input = RequestInfo | URL

const seenAsKey = (serverId: string) => `orvan.shell.device.${serverId}`

export const addressOf = (input: Input): string => (input instanceof Request ? input.url : String(input))

const signsOut = ({ method, url }: Request) => method === 'POST' && new URL(url).pathname.endsWith('/auth/logout')

/** Guests of a shared link ask without an account, also in an app that has one. */
function takesToken(address: string): boolean {
  const root = serverBase()
  const { origin } = new URL(root)
  if (address.startsWith(`${root}/p/`) || address.startsWith(`${root}/m/g/`)) return false
  return address === origin || address.startsWith(`${origin}/`)
}

/** A 401 may refuse a password or a code as well; sent again, one typing error would cost two tries. */
async function refusesToken(request: Request, answer: Response): Promise<boolean> {
  if (answer.status !== 401) return false
  const code = String(await codeOf(answer))
  return traitsOf(request).proof === 'always' ? code === 'unauthorized' : !refusedProofs.includes(code)
}

export interface BearerOptions {
  secrets: SecretStore
  native?: NativeSession | undefined
  serverId: string
  deviceName: string
  now?: (() => number) | undefined
  fetch?: typeof fetch
}

/** Request interceptor: stands between the page and its server in a shell, where a token does what a cookie does. */
export class BearerSession {
  /** The request function without this session. */
  readonly plainFetch: typeof fetch
  readonly #options: BearerOptions
  readonly #tokens: Tokens
  /** By which the server knows this device again; it outlives every sign-in. */
  #deviceKey: string | undefined

  constructor(options: BearerOptions) {
    const { secrets, native, serverId, now = () => Date.now(), fetch = globalThis.fetch } = options
    this.plainFetch = (input, init) => fetch(input, init)
    this.#options = options
    this.#tokens = native
      ? new NativeTokens(native)
      : new PageTokens({ secrets, name: secretNames(serverId).refresh, now, fetch: this.plainFetch })
  }

  get signedIn(): boolean {
    return this.#tokens.signedIn
  }

  /** Takes the place of the page's `fetch`; answers the undo. */
  install(): () => void {
    const before = globalThis.fetch
    globalThis.fetch = this.fetch
    return () => {
      globalThis.fetch = before
    }
  }

  /** Answers whether a sign-in was kept. */
  async restore(): Promise<boolean> {
    const { secrets, serverId } = this.#options
    const [key] = await Promise.all([secrets.get(secretNames(serverId).device).catch(ignore), this.#tokens.restore()])
    this.#deviceKey = key || undefined
    shellLink.seenAs = readKept(seenAsKey(serverId), (value) => typeof value === 'string')
    return this.signedIn
  }

  fetch = async (input: Input, init?: RequestInit): Promise<Response> => {
    if (!takesToken(addressOf(input))) return this.plainFetch(input, init)
    const request = keepTraits(new Request(input, init), input)
    if (traitsOf(request).signsIn) return this.signIn(request)
    if (!signsOut(request)) return this.call(request)
    const answer = await this.call(request)
    // After any other answer the screen asks for another try, which needs them.
    if (answer.ok || answer.status === 401) await this.#tokens.clear()
    return answer
  }

  /** The hub's token must be fresh too: a refused greeting ends the sign-in, a failure here only means a retry. */
  protocols = async (): Promise<string[]> => {
    if (!(await this.#tokens.freshen())) throw new Error('the sign-in cannot be renewed now')
    const { access } = this.#tokens
    return access ? [`orvan.bearer.${access}`] : []
  }

  /** Asks for tokens instead of a cookie, and keeps them. */
  async signIn(request: Request): Promise<Response> {
    const body = JSON.stringify({
      ...JSON.parse((await request.text()) || '{}'),
      token_delivery: 'bearer',
      device_name: this.#options.deviceName,
      ...(this.#deviceKey && { device_key: this.#deviceKey }),
    })
    const answer = await this.call(keepTraits(new Request(request, { body }), request))
    const reply = answer.ok ? await answer.clone().json().catch(ignore) : undefined
    if (reply) await this.accept(reply.sign_in ?? reply)
    return answer
  }

  async accept({ tokens, device_key }: { tokens?: BearerTokens; device_key?: string }): Promise<void> {
    if (!tokens) return
    await this.#tokens.take(tokens)
    if (!device_key) return
    const { secrets, serverId } = this.#options
    if (device_key !== this.#deviceKey) {
      shellLink.seenAs = randomId()
      keep(seenAsKey(serverId), shellLink.seenAs)
    }
    this.#deviceKey = device_key
    // Without it the next sign-in only counts as one from a new device.
    await secrets.set(secretNames(serverId).device, device_key).catch(ignore)
  }

  /** Sends with the token, and once more with a new one when the server refuses it. */
  async call(request: Request): Promise<Response> {
    const tokens = this.#tokens
    // The last words of a page are lost when they wait for the shell's answer.
    if (!request.keepalive || !tokens.access) await tokens.freshen()
    const sent = tokens.access
    const answer = await this.signed(request.clone())
    if (!tokens.signedIn || !(await refusesToken(request, answer))) return answer
    await tokens.replace(sent)
    if (!tokens.access || tokens.access === sent) return answer
    answer.body?.cancel().catch(ignore)
    return this.signed(request)
  }

  signed(request: Request): Promise<Response> {
    const headers = new Headers(request.headers)
    if (this.#tokens.access) headers.set('Authorization', `Bearer ${this.#tokens.access}`)
    return this.plainFetch(request, { headers, credentials: 'omit' })
  }
}
