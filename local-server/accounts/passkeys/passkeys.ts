/*
 * Connects the passkey routes to the ceremonies: signing in, adding a key to the signed-in
 * account, and listing, renaming and removing keys. In both dialogues start comes before finish,
 * because finish must send back the challenge_id that start handed out. Registration asks for its
 * proof at the start, and finish builds on that by checking that the challenge was opened for the
 * same account.
 */
import type { PasskeyExchanges } from '#accounts/exchanges.ts'
import type { PasskeyCredential } from '#accounts/records.ts'
import { absent, type Handlers, refuse } from '../../handlers.ts'
import { adultsOnly, checkName, insist } from '../checks.ts'
import { describeAgent } from '../sign-in/agents.ts'
import { signIn } from '../sign-in/sign-in.ts'
import type { AccountState, Origin, PasskeyState } from '../state.ts'
import type { Tools } from '../tools.ts'
import type { PasskeyKey } from './webauthn.ts'

/** Refuses to take the last way in. */
export function keepOneMethod({ password, password_signin, passkeys, identities }: AccountState): void {
  // A password counts just while password sign-in is switched on. A switched-off password and one
  // passkey make 0 + 1 + 0 = 1 and are refused; two passkeys make 2 and pass.
  const ways = (password && password_signin ? 1 : 0) + passkeys.length + identities.length
  if (ways <= 1) throw refuse(409, 'last_sign_in_method')
}

/**
 * Builds the record to store but does not attach it to an account. A blank or missing name falls
 * back to what describeAgent makes of the User-Agent header.
 */
export function newPasskey(
  key: PasskeyKey,
  { response }: PasskeyCredential,
  { name, headers, root, origin }: { name: string | undefined; headers: Headers; root: string; origin: Origin },
): PasskeyState {
  return {
    ...key,
    name: name?.trim() || describeAgent(headers.get('User-Agent') ?? '').name,
    transports: 'transports' in response ? response.transports : [],
    clone_warning: false,
    host: new URL(root).hostname,
    origin,
  }
}

export function passkeyHandlers({ household, ceremonies, proofs }: Tools): Handlers<PasskeyExchanges> {
  return {
    '/auth/passkey/login/start': { post: ({ root }) => ceremonies.request(root) },
    '/auth/passkey/login/finish': {
      post(call) {
        const { account } = ceremonies.answered(call.body, call.root)
        return signIn(household, call, account, 'passkey')
      },
    },
    '/auth/passkey/register/start': {
      async post(call) {
        adultsOnly(call.session)
        // Has to succeed before a challenge exists, since finish asks for no further proof.
        await proofs.require(call, call.body)
        return ceremonies.create(call.root, call.session.account)
      },
    },
    '/auth/passkey/register/finish': {
      post({ session, body, headers, root }) {
        const { owner, key } = ceremonies.created(body, root)
        // The owner was fixed when the dialogue began. If the browser has changed to another
        // account in between, the key must not end up there.
        if (owner.id !== session.account.id) throw refuse(400, 'passkey_challenge_invalid')
        const origin = { added_at: household.now(), session }
        session.account.passkeys.push(newPasskey(key, body.credential, { name: body.name, headers, root, origin }))
      },
    },
    '/me/passkeys': {
      get({ session, root }) {
        // A passkey works for the hostname it was made for, so those of another host are still
        // listed but marked stale.
        const { hostname } = new URL(root)
        return {
          items: session.account.passkeys.map(({ id, name, last_used_at, synced, clone_warning, host }) => ({
            id,
            name,
            ...(last_used_at && { last_used_at }),
            synced,
            clone_warning,
            stale: host !== hostname,
          })),
        }
      },
    },
    '/me/passkeys/{passkey_id}': {
      patch({ session, path, body }) {
        const passkey = session.account.passkeys.find(({ id }) => id === path.passkey_id) ?? absent()
        insist(checkName('/name', body.name, 64))
        passkey.name = body.name.trim()
      },
      delete({ session, path }) {
        const { account } = session
        adultsOnly(session)
        const rest = account.passkeys.filter(({ id }) => id !== path.passkey_id)
        // An unchanged length means that the filter found no passkey with this id.
        if (rest.length === account.passkeys.length) absent()
        // Must run while the passkey is still on the account: a count of 1 then means that this is
        // the last way in. After the assignment below, removing one of two would be refused as
        // well.
        keepOneMethod(account)
        account.passkeys = rest
      },
    },
  }
}
