/*
 * Signs in with a provider through the system browser and trades the returned code for a session.
 * `start` registers the return listener, makes a verifier, notes the attempt as pending and opens
 * the address; `returned` matches the answer to that attempt and settles its promise. Only one
 * attempt is pending at a time. Failures come back as an `error` message and do not reject.
 */
import { call, type Message } from '#core/api/client.ts'
import { signingIn } from '#core/api/traits.ts'
import { viewer } from '#core/app/viewer.svelte.ts'
import { i18n } from '#core/i18n/i18n.svelte.ts'
import { toBase64url } from '#core/plain/base64url.ts'
import type { BrowserSignIn } from '#core/platform/native-platform.ts'
import type { AccountsClient } from '../api/client.ts'
import type { SignInReply } from '../records.ts'
import { authErrorMessage, isUnauthorized } from './checks.ts'
import { oidcErrorMessage, oidcStartUrl } from './providers.ts'

export type NativeSignIn = { signIn: SignInReply; error?: never } | { error: Message; signIn?: never }

interface Attempt {
  provider: string
  verifier: string
  /** Who was signed in when it began, as a rule nobody. */
  signIn: string | undefined
  settle(result: NativeSignIn): void
}

/**
 * The challenge is the digest of the verifier's text, not of its raw bytes. It goes out with the
 * address, while the verifier stays in memory until the exchange.
 */
async function createVerifier() {
  const verifier = toBase64url(crypto.getRandomValues(new Uint8Array(32)))
  const digest = await crypto.subtle.digest('SHA-256', new TextEncoder().encode(verifier))
  return { verifier, challenge: toBase64url(digest) }
}

/**
 * The wording may need the `server` texts, so they are loaded first; if that fails, the message is
 * still answered. A missing code gives the generic one.
 */
async function codeMessage(code: string | null): Promise<NativeSignIn> {
  await i18n.ensure('server').catch(() => {})
  return { error: oidcErrorMessage(code) ?? { key: 'auth.error.generic' } }
}

function createNativeOidc(shell: BrowserSignIn, client: AccountsClient) {
  // Registered once and kept for later starts. A failed registration is forgotten, so the next
  // start tries again.
  let listening: Promise<unknown> | undefined
  let pending: Attempt | undefined

  async function exchange(code: string, code_verifier: string): Promise<NativeSignIn> {
    try {
      const body = { code, code_verifier, token_delivery: 'bearer' } as const
      return { signIn: await call(client.POST('/auth/oidc/exchange', { ...signingIn, body })) }
    } catch (error) {
      // A 401 is worded by its own code, such as `oidc_code_invalid`; other failures get the
      // common sign-in messages.
      return isUnauthorized(error) ? codeMessage(error.code) : { error: authErrorMessage(error) }
    }
  }

  /** Takes the query of a return; one that nobody waits for is dropped. */
  async function returned(text: string): Promise<void> {
    const query = new URLSearchParams(text)
    const attempt = pending
    if (!attempt || query.get('provider') !== attempt.provider) return
    // Cleared before the exchange is awaited, so a repeated return finds nothing pending and the
    // code is not sent twice.
    pending = undefined
    // It was given up for another way in, and would take the place of whoever came by that.
    if (attempt.signIn !== viewer.signIn) return
    const code = query.get('code')
    // Without a code, the `error` of the query says why the provider sent the user back.
    attempt.settle(await (code ? exchange(code, attempt.verifier) : codeMessage(query.get('error'))))
  }

  /** Opens the provider in the system browser. A newer start replaces it; the replaced one never settles. */
  async function start(provider: string, options: { invite?: string | undefined } = {}): Promise<NativeSignIn> {
    try {
      listening ??= shell
        .onReturn((query) => void returned(query))
        .catch((error) => {
          listening = undefined
          throw error
        })
      await listening
      const { verifier, challenge } = await createVerifier()
      const address = new URL(oidcStartUrl(provider, { invite: options.invite }))
      address.searchParams.set('code_challenge', challenge)
      return await new Promise((settle, reject) => {
        const attempt = { provider, verifier, signIn: viewer.signIn, settle }
        // Set before the browser opens, so that even a quick return finds it. This assignment is
        // also what replaces an older attempt.
        pending = attempt
        shell.open(address.href).catch((error) => {
          // A late failure to open must not clear a newer attempt, nor one that a return has
          // already taken.
          if (pending !== attempt) return
          pending = undefined
          reject(error)
        })
      })
    } catch (error) {
      return { error: authErrorMessage(error) }
    }
  }

  return { start, returned }
}

let shared: ReturnType<typeof createNativeOidc> | undefined

/** The page's one sign-in through the system browser. */
export function shellOidc(shell: BrowserSignIn, client: AccountsClient) {
  // The first call decides shell and client; later calls get the same instance, whatever they
  // pass. Listener and pending attempt are thus shared by all callers.
  shared ??= createNativeOidc(shell, client)
  return shared
}
