/*
 * Takes passkeys from the server's challenge to the browser's prompt and back. Each exchange
 * fetches options with a `challenge_id`, has the browser make or use a credential for them, and
 * returns it under that same id; `proveWithPasskey` leaves the sending to its caller. Binary
 * values travel as base64url, so `create` and `request` decode them for the browser, and `toWire`
 * encodes what comes out. Both go through `guarded`, which turns a dismissed prompt into
 * `PasskeyCancelled`.
 */
import { call, hasCode } from '#core/api/client.ts'
import { signingIn, withProof } from '#core/api/traits.ts'
import { fromBase64url, toBase64url } from '#core/plain/base64url.ts'
import type { AccountsClient } from '../api/client.ts'
import type {
  PasskeyAssertion,
  PasskeyChallenge,
  PasskeyCreationOptions,
  PasskeyCredential,
  PasskeyDescriptor,
  PasskeyRequestOptions,
  SignInReply,
} from '../records.ts'

/** The user closed the browser's prompt or let it run out; callers stay silent. */
export class PasskeyCancelled extends Error {
  /**
   * `SignInForm` compares this name, because it loads this module on demand and has no class at
   * hand for `instanceof`.
   */
  override name = 'PasskeyCancelled'
  constructor() {
    super('passkey: cancelled')
  }
}

/**
 * An empty result, a `NotAllowedError` and an `AbortError` all end as `PasskeyCancelled`; other
 * errors pass, such as the `InvalidStateError` for a passkey that is already there. An abort by
 * our own signal looks cancelled too, so `autofillSignIn` asks the signals and not the error.
 */
async function guarded(prompt: Promise<Credential | null>): Promise<PublicKeyCredential> {
  const credential = await prompt.catch((error: unknown) => {
    if (error instanceof Error && /^(NotAllowed|Abort)Error$/.test(error.name)) return null
    throw error
  })
  if (!credential) throw new PasskeyCancelled()
  return credential as PublicKeyCredential
}

/**
 * A missing list becomes an empty one. For a sign-in that leaves the choice to the passkeys the
 * authenticator can find by itself.
 */
const descriptors = (list: PasskeyDescriptor[] = []) =>
  list.map((item) => ({ ...item, id: fromBase64url(item.id) }) as PublicKeyCredentialDescriptor)

const create = async (options: PasskeyCreationOptions): Promise<PasskeyCredential> =>
  toWire(
    await guarded(
      navigator.credentials.create({
        publicKey: {
          ...options,
          challenge: fromBase64url(options.challenge),
          user: { ...options.user, id: fromBase64url(options.user.id) },
          excludeCredentials: descriptors(options.excludeCredentials),
        },
      }),
    ),
  )

async function request(options: PasskeyRequestOptions, how: CredentialRequestOptions = {}): Promise<PasskeyCredential> {
  const publicKey = {
    ...options,
    challenge: fromBase64url(options.challenge),
    allowCredentials: descriptors(options.allowCredentials),
  }
  return toWire(await guarded(navigator.credentials.get({ ...how, publicKey })))
}

/**
 * Copied field by field, since the properties of a browser credential are getters on its
 * prototype, which a spread would miss.
 */
function toWire(credential: PublicKeyCredential): PasskeyCredential {
  const { id, rawId, type, authenticatorAttachment } = credential
  return {
    id,
    rawId: toBase64url(rawId),
    type,
    clientExtensionResults: credential.getClientExtensionResults(),
    ...(authenticatorAttachment && { authenticatorAttachment }),
    response: responseToWire(credential.response),
  }
}

/**
 * The `attestationObject` tells a new passkey from a sign-in. A sign-in without a user handle
 * sends an empty text in place of null.
 */
function responseToWire(response: AuthenticatorResponse): PasskeyCredential['response'] {
  const clientDataJSON = toBase64url(response.clientDataJSON)
  if ('attestationObject' in response) {
    const made = response as AuthenticatorAttestationResponse
    return {
      clientDataJSON,
      attestationObject: toBase64url(made.attestationObject),
      // Older browsers cannot tell.
      transports: made.getTransports?.() ?? [],
    }
  }
  const { authenticatorData, signature, userHandle } = response as AuthenticatorAssertionResponse
  return {
    clientDataJSON,
    authenticatorData: toBase64url(authenticatorData),
    signature: toBase64url(signature),
    userHandle: userHandle ? toBase64url(userHandle) : '',
  }
}

/**
 * Separate from the prompt, so that `autofillSignIn` can look at its signal in between, and
 * `SignInForm` can find out whether the server answers at all.
 */
export const beginSignIn = (client: AccountsClient) => call(client.POST('/auth/passkey/login/start', withProof))

interface SignInOptions {
  /** A challenge that was already fetched. */
  start?: PasskeyChallenge<PasskeyRequestOptions>
  /** Offered by the browser's autofill instead of a prompt. */
  conditional?: boolean
  /**
   * Ends the wait for the browser; the calls to the server do not get it.
   */
  signal?: AbortSignal
}

export async function signInWithPasskey(
  client: AccountsClient,
  { start, conditional, signal }: SignInOptions = {},
): Promise<SignInReply> {
  const { challenge_id, options } = start ?? (await beginSignIn(client))
  const credential = await request(options, { signal, ...(conditional && { mediation: 'conditional' }) })
  return call(client.POST('/auth/passkey/login/finish', { ...signingIn, body: { challenge_id, credential } }))
}

/** Proof that the account holder is here; the caller sends it with what it proves. */
export async function proveWithPasskey(client: AccountsClient): Promise<PasskeyAssertion> {
  const { challenge_id, options } = await beginSignIn(client)
  return { challenge_id, credential: await request(options) }
}

/** Servers forget a challenge after five minutes. */
export const AUTOFILL_REFRESH_MS = 240_000

interface AutofillOptions {
  signal: AbortSignal
  refreshMs?: number
  /** The server offers passkeys. */
  onReady?: () => void
}

/** Offers passkeys in the browser's autofill until one is picked or the signal ends it. */
export async function autofillSignIn(
  client: AccountsClient,
  { signal, refreshMs = AUTOFILL_REFRESH_MS, onReady }: AutofillOptions,
): Promise<SignInReply | undefined> {
  // A failed start is thrown out of the loop, before `onReady` if it is the first one.
  for (let first = true; !signal.aborted; first = false) {
    const start = await beginSignIn(client)
    // Has to come before the listener below: a signal that is already aborted fires no further
    // event, and the prompt would stay open.
    if (signal.aborted) return
    if (first) onReady?.()
    // One for each round, because the timer ends a round without ending the screen, and an aborted
    // controller cannot be used again.
    const attempt = new AbortController()
    const end = () => attempt.abort()
    const timer = setTimeout(end, refreshMs)
    signal.addEventListener('abort', end)
    try {
      // The `await` keeps the round open: without it `finally` would stop the timer at once, and
      // `catch` would miss a rejection.
      return await signInWithPasskey(client, { start, conditional: true, signal: attempt.signal })
    } catch (error) {
      if (signal.aborted) return
      // A new round follows when the timer ended this one or the server no longer takes the
      // challenge. A prompt cancelled by anything else is thrown.
      if (!attempt.signal.aborted && !hasCode(error, 'passkey_challenge_invalid')) throw error
    } finally {
      clearTimeout(timer)
      signal.removeEventListener('abort', end)
    }
  }
  return
}

interface RegistrationProof {
  password?: string
  passkey?: PasskeyAssertion
}

export async function addPasskey(client: AccountsClient, proof: RegistrationProof, name?: string): Promise<void> {
  const { challenge_id, options } = await call(
    client.POST('/auth/passkey/register/start', { ...withProof, body: proof }),
  )
  // When the prompt is cancelled or the passkey exists, this throws and the finish is not sent.
  const credential = await create(options)
  await call(client.POST('/auth/passkey/register/finish', { body: { challenge_id, credential, name } }))
}

interface Joining {
  token: string
  /** Absent when the invitation is bound to an address. */
  email?: string
  displayName: string
  name?: string
  locale: string
}

/** Accepts an invitation with a new passkey in place of a password. */
export async function joinWithPasskey(
  client: AccountsClient,
  { token, email, displayName: display_name, name, locale }: Joining,
): Promise<SignInReply> {
  // Both calls name the invitation in their path, so the token is not repeated in a body.
  const params = { path: { token } }
  const { challenge_id, options } = await call(
    client.POST('/invites/{token}/passkey/start', { params, body: { email, display_name } }),
  )
  const credential = await create(options)
  return call(
    client.POST('/invites/{token}/passkey/finish', {
      ...signingIn,
      params,
      body: { challenge_id, credential, name, display_name, locale },
    }),
  )
}
