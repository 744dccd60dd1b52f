/*
 * Issues passkey challenges and redeems them. Opening a dialogue stores its challenge under a
 * random id, with an owner when a passkey is to be made and without one when somebody proves who
 * they are; the answer takes the entry out again. The cryptographic checks are left to
 * webauthn.ts, and their result is compared with the household's accounts. A new key is returned
 * for the caller to store, while a successful answer updates the matched passkey directly.
 */
import type {
  PasskeyAssertion,
  PasskeyChallenge,
  PasskeyCreationOptions,
  PasskeyRequestOptions,
} from '#accounts/records.ts'
import { refuse } from '../../handlers.ts'
import { type Household, iso } from '../../household.ts'
import { randomToken } from '../secrets.ts'
import type { AccountState, PasskeyState } from '../state.ts'
import { ALGORITHMS, checkAssertion, PasskeyError, type PasskeyKey, readRegistration } from './webauthn.ts'

const LIFE_MS = 300_000
const MOST_PASSKEYS = 20

/** For whom a passkey is made: an account, or somebody who is about to join. */
export interface Owner {
  id: string
  email: string
  display_name: string
  passkeys: PasskeyState[]
}

export interface Ceremonies {
  /** Options to sign in or to prove oneself with any passkey of this server. */
  request(root: string): PasskeyChallenge<PasskeyRequestOptions>
  create(root: string, owner: Owner): PasskeyChallenge<PasskeyCreationOptions>
  /** The key that was made for the owner. */
  created(answer: PasskeyAssertion, root: string): { owner: Owner; key: PasskeyKey }
  /** Whose passkey answered. */
  answered(answer: PasskeyAssertion, root: string): { account: AccountState; passkey: PasskeyState }
}

/** The server's side of the passkey dialogues: every challenge is answered once, for the page's own host. */
export function createCeremonies({ accounts, settings, now }: Household): Ceremonies {
  const pending = new Map<string, { challenge: string; owner: Owner | undefined; expires_at: number }>()

  function open(root: string, owner?: Owner) {
    const { protocol, hostname } = new URL(root)
    if (!settings.public_url) throw refuse(409, 'public_url_required')
    // Browsers offer passkeys to secure pages alone, which means https, with localhost as the
    // exception.
    if (protocol !== 'https:' && hostname !== 'localhost') throw refuse(409, 'passkey_https_required')
    const challenge_id = randomToken()
    const challenge = randomToken()
    pending.set(challenge_id, { challenge, owner, expires_at: now() + LIFE_MS })
    return { challenge_id, challenge, hostname }
  }

  function close(id: string) {
    const entry = pending.get(id)
    // Goes before the checks, so that a late or failing answer spends the challenge too and the
    // dialogue has to begin anew.
    pending.delete(id)
    if (!entry || entry.expires_at < now()) throw refuse(400, 'passkey_challenge_invalid')
    return entry
  }

  // Gives every failed check the same refusal, so the answer does not tell which one failed. Other
  // errors pass through unchanged.
  const verified = <T>(check: () => T): T => {
    try {
      return check()
    } catch (error) {
      if (error instanceof PasskeyError) throw refuse(400, 'passkey_verification_failed')
      throw error
    }
  }

  return {
    request(root) {
      const { challenge_id, challenge, hostname } = open(root)
      return { challenge_id, options: { challenge, rpId: hostname, timeout: LIFE_MS, userVerification: 'preferred' } }
    },
    create(root, owner) {
      // With 19 passkeys one more may be made; with 20 the request is refused before a challenge
      // is stored.
      if (owner.passkeys.length >= MOST_PASSKEYS) throw refuse(409, 'passkey_limit')
      const { challenge_id, challenge, hostname } = open(root, owner)
      // The excluded credentials keep an authenticator from making a second key for the same
      // owner. Keys of another host are left out, because they belong to another relying party and
      // could not be recognised here.
      return {
        challenge_id,
        options: {
          challenge,
          rp: { id: hostname, name: 'Orvan' },
          user: {
            id: Buffer.from(owner.id).toString('base64url'),
            name: owner.email,
            displayName: owner.display_name,
          },
          pubKeyCredParams: ALGORITHMS.map((alg) => ({ type: 'public-key', alg })),
          timeout: LIFE_MS,
          excludeCredentials: owner.passkeys
            .filter(({ host }) => host === hostname)
            .map(({ id, transports }) => ({ type: 'public-key', id, transports })),
          authenticatorSelection: {
            residentKey: 'required',
            requireResidentKey: true,
            userVerification: 'preferred',
          },
          attestation: 'none',
        },
      }
    },
    created({ challenge_id, credential }, root) {
      const { challenge, owner } = close(challenge_id)
      // No owner means that the challenge was opened by request, so an answer to a sign-in
      // dialogue cannot register a key.
      if (!owner) throw refuse(400, 'passkey_challenge_invalid')
      const key = verified(() => readRegistration(credential, { challenge, origin: new URL(root).origin }))
      // Ids must be unique across all accounts, since answered finds the account by the credential
      // id alone.
      const taken = [...accounts.values()].some(({ passkeys }) => passkeys.some(({ id }) => id === key.id))
      if (taken) throw refuse(400, 'passkey_exists')
      return { owner, key }
    },
    answered({ challenge_id, credential }, root) {
      const { challenge, owner } = close(challenge_id)
      // The reverse of the check in created: a challenge for making a key cannot be used to sign
      // in.
      if (owner) throw refuse(400, 'passkey_challenge_invalid')
      for (const account of accounts.values()) {
        const passkey = account.passkeys.find(({ id }) => id === credential.id)
        if (!passkey) continue
        // Two zeros pass, as some authenticators do not count at all. With 5 stored, an answer of
        // 6 passes while 5 or 3 is refused.
        const counter = verified(() => checkAssertion(credential, passkey, { challenge, origin: new URL(root).origin }))
        // A copied key betrays itself by counting from where it was copied.
        if (counter + passkey.counter > 0 && counter <= passkey.counter) {
          // The mark stays on the stored passkey although the request is refused, and shows up in
          // the passkey list.
          passkey.clone_warning = true
          throw refuse(403, 'passkey_cloned')
        }
        // Stored after the signature and the clone check, so a refused answer does not move the
        // counter.
        passkey.counter = counter
        passkey.last_used_at = iso(now())
        return { account, passkey }
      }
      // Reached when no account holds a passkey with this id.
      throw refuse(401, 'invalid_credentials')
    },
  }
}
