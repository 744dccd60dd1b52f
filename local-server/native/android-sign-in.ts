/*
 * Holds one server origin and one set of tokens in closure variables, which the `OrvanSecrets`
 * commands and `keep` share. `access` is where they meet: it renews tokens that are about to end
 * or were rejected, and hands out what is held afterwards.
 */
import type { BearerTokens } from '#core/api/records.ts'
import { type HostCommands, HostRefusal, type KeptServer } from './host.ts'

const MARGIN_MS = 30_000

function secure(root: string): string {
  const { protocol, hostname } = new URL(root)
  if (protocol !== 'https:' && !['localhost', '127.0.0.1'].includes(hostname)) throw new HostRefusal('EHTTPS')
  return root
}

/** The Android shell's one server and its tokens, which it renews itself. */
export function createSignIn() {
  let origin: string | undefined
  let held: (BearerTokens & { ends: number }) | undefined
  let renewal: Promise<void> | undefined

  const take = (tokens?: BearerTokens) => {
    held = tokens && { ...tokens, ends: Date.now() + tokens.expires_in_s * 1000 }
  }

  async function renew(refresh_token: string): Promise<void> {
    const answer = await fetch(`${origin}/api/v1/auth/refresh`, {
      method: 'POST',
      headers: { 'Content-Type': 'application/json' },
      body: JSON.stringify({ refresh_token }),
    }).catch(() => undefined)
    const body = await answer?.json().catch(() => undefined)
    // A sign-in or sign-out during the request has replaced these tokens, so the answer no longer
    // counts.
    if (held?.refresh_token !== refresh_token) return
    // Only a 401 with a code in its body signs out; a lost connection or a 500 keeps the tokens
    // for another try.
    if (answer?.ok && body) take(body)
    else if (answer?.status === 401 && body?.code) take()
    else throw new HostRefusal('ENETWORK')
  }

  const commands: HostCommands = {
    'OrvanSecrets.session': () => ({ ...(origin && { origin }), signedIn: held !== undefined }),
    'OrvanSecrets.setServer'(options) {
      // Another origin drops the tokens, whereas `moveServer` keeps them. A refused address
      // changes nothing, as `secure` throws first.
      if (secure(options.origin) !== origin) take()
      origin = options.origin
    },
    'OrvanSecrets.moveServer'({ from, to }) {
      if (from !== origin) throw new HostRefusal('EORIGIN')
      origin = secure(to)
    },
    'OrvanSecrets.signIn': take,
    'OrvanSecrets.signOut'({ forget = true }) {
      take()
      if (forget) origin = undefined
    },
    async 'OrvanSecrets.access'({ force, rejected_token, origin: asked = origin }) {
      if (asked !== origin) throw new HostRefusal('EAUTH')
      if (held && (force || rejected_token === held.access_token || held.ends - Date.now() < MARGIN_MS)) {
        // Callers that come while a renewal runs share it instead of sending the same refresh
        // token again.
        renewal ??= renew(held.refresh_token).finally(() => {
          renewal = undefined
        })
      }
      await renewal
      if (!held) throw new HostRefusal('EAUTH')
      return { token: held.access_token, image_grant: held.image_grant }
    },
  }

  return {
    commands,
    keep({ root, tokens }: KeptServer) {
      origin = root
      take(tokens)
    },
  }
}
