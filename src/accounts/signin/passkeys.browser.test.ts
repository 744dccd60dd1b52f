/*
 * Drives the passkey functions in a real browser, while `answerApi` plays the server. One group
 * adds a virtual authenticator over the DevTools protocol, so real credentials are made and sent.
 * The other replaces `navigator.credentials.get` to bring about closed prompts, endless waits and
 * aborts. `sent` lists the requests in the order they were made, and the tests pick bodies from it
 * by index.
 */
import { afterEach, beforeEach, describe, expect, test, vi } from 'vitest'
import { cdp } from 'vitest/browser'
import { api } from '#core/api/client.ts'
import { fromBase64url, toBase64url } from '#core/plain/base64url.ts'
import { answerApi, refusal } from '#core/testing/api.ts'
import type { AccountsClient } from '../api/client.ts'
import type { PasskeyAssertion } from '../records.ts'
import { addPasskey, autofillSignIn, PasskeyCancelled, proveWithPasskey, signInWithPasskey } from './passkeys.ts'

const client = api<AccountsClient>()
const request = { challenge_id: 'in', options: { challenge: 'AAEC', allowCredentials: [] } }

test('byte texts of every length survive, with and without padding', () => {
  // The remainder of a division by three decides the padding: 1 byte gives 2 characters and `==`,
  // 2 bytes give 3 and `=`, 3 bytes give 4 and none.
  for (const length of [0, 1, 2, 3, 64]) {
    // High bytes bring out the characters that differ between the alphabets: 255, 254, 253 are
    // `//79` in plain base64 and `__79` here.
    const bytes = Uint8Array.from({ length }, (_, i) => 255 - i)
    const text = toBase64url(bytes)
    expect(text).not.toMatch(/[+/=]/)
    expect(fromBase64url(text)).toEqual(bytes)
    expect(fromBase64url(text.padEnd(Math.ceil(text.length / 4) * 4, '='))).toEqual(bytes)
  }
})

describe('with an authenticator', () => {
  const session = cdp() as unknown as { send(method: string, params?: object): Promise<{ authenticatorId: string }> }
  let authenticatorId: string

  beforeEach(async () => {
    await session.send('WebAuthn.enable')
    // The authenticator consents by itself, so no prompt waits for a hand. Its resident keys let a
    // sign-in find the passkey although `allowCredentials` is empty.
    const options = {
      protocol: 'ctap2',
      transport: 'internal',
      hasResidentKey: true,
      hasUserVerification: true,
      isUserVerified: true,
      automaticPresenceSimulation: true,
    }
    ;({ authenticatorId } = await session.send('WebAuthn.addVirtualAuthenticator', { options }))
  })
  afterEach(() => session.send('WebAuthn.removeVirtualAuthenticator', { authenticatorId }))

  test('a passkey is made, signs in, and is not made twice', async () => {
    const creation = {
      challenge: 'AQIDBA',
      rp: { id: 'localhost', name: 'Orvan' },
      user: { id: 'dXNlcg', name: 'anna', displayName: 'Anna' },
      pubKeyCredParams: [{ type: 'public-key', alg: -7 }],
      authenticatorSelection: { residentKey: 'required' },
      excludeCredentials: [] as { type: string; id: string }[],
    }
    const sent = answerApi({
      'POST /auth/passkey/register/start': { challenge_id: 'new', options: creation },
      'POST /auth/passkey/register/finish': undefined,
      'POST /auth/passkey/login/start': { ...request, options: { ...request.options, rpId: 'localhost' } },
      'POST /auth/passkey/login/finish': { account: { id: 'a' } },
    })
    await addPasskey(client, { password: 'secret' }, 'Phone')
    // Index 1 is the finish of the registration and index 3 that of the sign-in; the two starts
    // are 0 and 2.
    const registration = sent[1]?.body as PasskeyAssertion
    expect(registration).toMatchObject({ challenge_id: 'new', name: 'Phone' })
    const { id, rawId, response } = registration.credential
    expect(rawId).toBe(id)
    expect(response).toMatchObject({ attestationObject: expect.stringMatching(/^[\w-]+$/), transports: ['internal'] })

    expect(await signInWithPasskey(client)).toEqual({ account: { id: 'a' } })
    const assertion = sent[3]?.body as PasskeyAssertion
    expect(assertion.credential).toMatchObject({ id, response: { userHandle: 'dXNlcg' } })
    // The browser writes the challenge back as base64url, so a match shows that its bytes were
    // decoded correctly on the way in.
    const clientData = new TextDecoder().decode(fromBase64url(assertion.credential.response.clientDataJSON))
    expect(JSON.parse(clientData)).toMatchObject({ type: 'webauthn.get', challenge: 'AAEC' })

    // The played reply holds `creation` itself, so the next start already carries this id. The
    // authenticator finds its own passkey in the list, and `guarded` lets the `InvalidStateError`
    // through, since it is no cancellation.
    creation.excludeCredentials.push({ type: 'public-key', id })
    await expect(addPasskey(client, {})).rejects.toMatchObject({ name: 'InvalidStateError' })
  })
})

describe('the prompt', () => {
  const prompt = (answer: (options?: CredentialRequestOptions) => Promise<Credential | null>) =>
    vi.spyOn(navigator.credentials, 'get').mockImplementation(answer)

  /** Waits as the autofill of a browser does. */
  const untilAborted = (options?: CredentialRequestOptions) =>
    new Promise<null>((_, reject) => {
      options?.signal?.addEventListener('abort', () => reject(new DOMException('', 'AbortError')))
    })

  // Has just what `toWire` reads. Without an `attestationObject` it is taken for a sign-in, and
  // the `userHandle` of null has to be coped with.
  const picked = {
    id: 'AA',
    rawId: new ArrayBuffer(1),
    type: 'public-key',
    getClientExtensionResults: () => ({}),
    response: {
      clientDataJSON: new ArrayBuffer(1),
      authenticatorData: new ArrayBuffer(1),
      signature: new ArrayBuffer(1),
      userHandle: null,
    },
  } as unknown as Credential

  test.each([
    ['closed', () => Promise.reject(new DOMException('', 'NotAllowedError'))],
    ['empty', async () => null],
  ])('that is %s counts as cancelled', async (_, answer) => {
    answerApi({ 'POST /auth/passkey/login/start': request })
    prompt(answer)
    await expect(proveWithPasskey(client)).rejects.toBeInstanceOf(PasskeyCancelled)
  })

  // The first prompt waits until the 20 ms are over. The second is picked, but the server refuses
  // its challenge. The third is picked and accepted. That makes three starts and three prompts,
  // yet one `onReady`.
  test('of the autofill is renewed when its challenge grows old, until one is picked', async () => {
    let finishes = 0
    const sent = answerApi({
      'POST /auth/passkey/login/start': request,
      'POST /auth/passkey/login/finish': () =>
        finishes++ ? { account: { id: 'a' } } : refusal(422, 'passkey_challenge_invalid'),
    })
    let prompts = 0
    const get = prompt((options) => (prompts++ === 0 ? untilAborted(options) : Promise.resolve(picked)))
    const onReady = vi.fn()
    const reply = await autofillSignIn(client, { signal: new AbortController().signal, refreshMs: 20, onReady })
    expect(reply).toEqual({ account: { id: 'a' } })
    expect(get.mock.calls.map(([options]) => options?.mediation)).toEqual(Array(3).fill('conditional'))
    expect(sent.filter(({ call }) => call.endsWith('/start'))).toHaveLength(3)
    expect(onReady).toHaveBeenCalledOnce()
  })

  test('of the autofill ends silently with its screen, also before it is shown', async () => {
    answerApi({ 'POST /auth/passkey/login/start': request })
    const get = prompt(untilAborted)
    const screen = new AbortController()
    const ended = autofillSignIn(client, { signal: screen.signal })
    // The prompt has to be open before the abort, or this would test the early exit that comes
    // next.
    await vi.waitUntil(() => get.mock.calls.length > 0)
    screen.abort()
    expect(await ended).toBeUndefined()

    const early = new AbortController()
    const never = autofillSignIn(client, { signal: early.signal })
    // Aborted while the challenge is still being fetched: no prompt may open, so the count of
    // `get` stays at one.
    early.abort()
    expect(await never).toBeUndefined()
    expect(get).toHaveBeenCalledOnce()
  })
})
