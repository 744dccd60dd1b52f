/*
 * Shows how an account can be signed in to and switches the mailed code and the password sign-in
 * on or off. Both switches are for grown-ups and ask for a proof before they write, then answer
 * with the status computed anew. Proofs are shared through the session: a step-up records when and
 * by what it was proven, and later requests rely on that while it is fresh.
 */
import type { AccountExchanges } from '#accounts/exchanges.ts'
import type { SecurityStatus } from '#accounts/records.ts'
import { type Handlers, refuse } from '../handlers.ts'
import { adultsOnly } from './checks.ts'
import { proofsOf } from './proofs.ts'
import type { AccountState, Session } from './state.ts'
import type { Tools } from './tools.ts'

type Exchanges = Pick<
  AccountExchanges,
  | '/me/security'
  | '/me/security/code'
  | '/me/security/code/resend'
  | '/me/security/signin-code'
  | '/me/security/password-signin'
  | '/me/step-up'
>

/** There is a way in besides the password. */
const hasStrongMethod = ({ passkeys, identities }: AccountState): boolean => passkeys.length + identities.length > 0

export function securityHandlers({ household, codes, proofs }: Tools): Handlers<Exchanges> {
  const { mail, sessions } = household
  const status = (account: AccountState): SecurityStatus => ({
    signin_code: account.signin_code,
    password_signin: account.password_signin,
    has_password: account.password !== undefined,
    mail_configured: mail.configured,
    strong_method: hasStrongMethod(account),
    proofs: proofsOf(account, mail),
  })
  // Freshness alone is not enough: a session proven a minute ago by password or code is still
  // refused.
  const provenStrongly = (session: Session) =>
    proofs.isFresh(session) && (session.proven_by === 'passkey' || session.proven_by === 'provider')

  return {
    '/me/security': { get: ({ session }) => status(session.account) },
    '/me/security/code': { post: ({ session }) => codes.send(session.account) },
    '/me/security/code/resend': { post: ({ body }) => codes.resend(body.challenge) },
    '/me/security/signin-code': {
      async put(call) {
        const { session, body } = call
        adultsOnly(session)
        // Switching on takes a mailed code, which shows that mail arrives before sign-ins depend
        // on it. Switching off accepts a recent proof instead.
        if (body.enabled) await proofs.check(call, { code: body.code })
        else await proofs.require(call)
        session.account.signin_code = body.enabled
        return status(session.account)
      },
    },
    '/me/security/password-signin': {
      async put(call) {
        const { account } = call.session
        const { enabled, passkey } = call.body
        adultsOnly(call.session)
        // Without a passkey or provider, closing the password sign-in would leave no way in.
        if (!enabled && !hasStrongMethod(account)) throw refuse(409, 'last_sign_in_method')
        if (passkey) await proofs.check(call, { passkey })
        else if (!provenStrongly(call.session)) throw refuse(403, 'reauth_required')
        account.password_signin = enabled
        // Closing it also ends the sessions that were opened with a password, except the one that
        // asks, which is left out of the count too. Opening it ends none.
        const ending = enabled ? [] : sessions.of(account.id).filter(({ method }) => method === 'password')
        const others = ending.filter((session) => session !== call.session)
        others.forEach(sessions.end)
        return { security: status(account), ended_sessions: others.length }
      },
    },
    '/me/step-up': {
      async post(call) {
        await proofs.check(call, call.body)
      },
    },
  }
}
