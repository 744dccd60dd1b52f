import type { DeviceCodePoll } from '#accounts/records.ts'
import type { NativeSession } from '#core/platform/platform.ts'
import { ignore } from '#core/platform/storage/errors.ts'
import { API } from '../../client.ts'

type Credentials = Awaited<ReturnType<NativeSession['credentials']>>

export interface Bearer {
  fetch: typeof fetch
  token(): string | undefined
  imageGrant(): string | undefined
  /** Before what cannot be repeated with a new token. Fails while the shell cannot renew it. */
  freshen(): Promise<void>
}

/** Signs the requests to a server's API with the token that the shell keeps, and hands it the tokens of a sign-in. */
export function bearerFetch(
  session: Pick<NativeSession, 'credentials' | 'signIn'>,
  root: string,
  plain: typeof fetch,
): Bearer {
  let current: Credentials
  let pending: Promise<Credentials> | undefined

  function ask(rejected?: string): Promise<Credentials> {
    const asked = session.credentials(rejected !== undefined, rejected)
    asked.then(
      (given) => {
        if (pending === asked) current = given
      },
      () => {
        // The network may not be up yet: the next request asks again.
        if (pending === asked) pending = undefined
      },
    )
    pending = asked
    return asked
  }

  function send(input: RequestInfo | URL, init: RequestInit | undefined, given: Credentials): Promise<Response> {
    const request = input instanceof Request ? input.clone() : undefined
    const headers = new Headers(init?.headers ?? request?.headers ?? {})
    if (given) headers.set('Authorization', `Bearer ${given.token}`)
    return plain(request ?? input, { ...init, headers })
  }

  async function sendSigned(input: RequestInfo | URL, init?: RequestInit): Promise<Response> {
    const asked = pending ?? ask()
    const answer = await send(input, init, await asked.catch(ignore))
    if (answer.status !== 401) return answer
    // While the shell cannot tell, a refusal does not end the sign-in: the request fails as without a network.
    const given = await asked
    if (!given) return answer
    // Another request may have met the refusal first; a second renewal would void what that one got.
    const renewed = await (pending && pending !== asked ? pending : ask(given.token))
    return renewed ? send(input, init, renewed) : answer
  }

  function keep(given: Credentials): void {
    current = given
    pending = Promise.resolve(given)
  }

  async function keepSignIn(answer: Response): Promise<void> {
    const { status, sign_in }: DeviceCodePoll = await answer.clone().json()
    const tokens = status === 'approved' && sign_in?.tokens
    if (!tokens) return
    await session.signIn(tokens)
    keep({ token: tokens.access_token, image_grant: tokens.image_grant })
  }

  return {
    token: () => current?.token,
    imageGrant: () => current?.image_grant,
    freshen: async () => keep(await session.credentials()),
    async fetch(input, init) {
      const address = input instanceof Request ? input.url : String(input)
      if (!address.startsWith(`${root}${API}/`)) return plain(input, init)
      const answer = await sendSigned(input, init)
      if (answer.ok && address.startsWith(`${root}${API}/auth/device/poll`)) await keepSignIn(answer)
      return answer
    },
  }
}

/** A socket takes no headers, so the token goes as a subprotocol. */
export function bearerWebSocket(root: string, token: Bearer['token'], Plain: typeof WebSocket): typeof WebSocket {
  // Up to the slash: the root alone is also the beginning of other hosts' names.
  const api = `${root.replace(/^http/, 'ws')}${API}/`
  return new Proxy(Plain, {
    construct(_, [address, protocols = []]: ConstructorParameters<typeof WebSocket>) {
      const carried = String(address).startsWith(api) && token()
      const given = typeof protocols === 'string' ? [protocols] : protocols
      return new Plain(address, carried ? [...given, `orvan.bearer.${carried}`] : given)
    },
  })
}
