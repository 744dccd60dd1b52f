/*
 * Signs people in by password or mailed link, renews and ends sessions, and changes passwords.
 * Failed passwords are counted per address, and once a pause is running the mailed link becomes
 * the other way in. Password and link both end in admit(), which either opens a session or sends a
 * code that the login/code handler redeems.
 */
import type { AccountExchanges, SignInExchanges } from '#accounts/exchanges.ts'
import type { CodeChallenge, SignInReply } from '#accounts/records.ts'
import { type Handlers, refuse } from '../../handlers.ts'
import { setCookie } from '../../visitor.ts'
import { adultsOnly, checkPassword, insist } from '../checks.ts'
import { keepSecret, matches } from '../secrets.ts'
import type { AccountState, SignInMethod } from '../state.ts'
import { createThrottle } from '../throttle.ts'
import type { Tools } from '../tools.ts'
import { type SignInCall, signIn } from './sign-in.ts'
import { createSignInLinks } from './sign-in-links.ts'

type Exchanges = Pick<
  SignInExchanges & AccountExchanges,
  | '/auth/password/login'
  | '/auth/password/login/code'
  | '/auth/password/login/code/resend'
  | '/auth/signin-link'
  | '/auth/signin-link/finish'
  | '/auth/logout'
  | '/auth/refresh'
  | '/me/password'
>

export function passwordHandlers({ household, codes, proofs }: Tools): Handlers<Exchanges> {
  const { accountByEmail, mail, now, sessions } = household
  // By address, whether or not it has an account: the pause must not tell.
  const pauses = createThrottle(now, 5, 300)
  const links = createSignInLinks(household)
  const keyOf = (email: string) => String(email).trim().toLowerCase()

  function checkPause(email: string): void {
    const retry_after_s = pauses.wait(keyOf(email))
    if (retry_after_s > 0) {
      throw refuse(429, 'signin_delayed', { params: { retry_after_s, mail_link: mail.configured } })
    }
  }

  /** Lets the account in, or first asks for the code that it wants with every password. */
  function admit(call: SignInCall, account: AccountState, method: SignInMethod): SignInReply | CodeChallenge {
    // An account without the extra code is signed in at once. Otherwise the reply is a challenge,
    // and no session exists until the code comes back.
    if (!account.signin_code) return signIn(household, call, account, method)
    if (!mail.configured) throw refuse(409, 'signin_code_unavailable')
    return codes.send(account, method)
  }

  return {
    '/auth/password/login': {
      async post(call) {
        const { email, password } = call.body
        checkPause(email)
        const account = accountByEmail(email)
        // Runs even when there is no account, and both failures share the branch below, so the
        // reply is the same for an unknown address and a wrong password.
        const right = await matches(account?.password, password)
        if (!account || !right) {
          pauses.failed(keyOf(email))
          // Asked again after counting, so the failure that starts a pause is already answered
          // with the waiting time.
          checkPause(email)
          throw refuse(401, 'invalid_credentials')
        }
        pauses.succeeded(keyOf(email))
        // Checked only after the password proved right; anybody else just sees
        // invalid_credentials.
        if (!account.password_signin) throw refuse(403, 'password_signin_off')
        return admit(call, account, 'password')
      },
    },
    '/auth/password/login/code': {
      post(call) {
        const { account, method } = codes.redeem(call.body)
        // A challenge that was sent without a sign-in method can't open a session here.
        if (!method) throw refuse(409, 'challenge_invalid')
        return signIn(household, call, account, method)
      },
    },
    '/auth/password/login/code/resend': { post: ({ body }) => codes.resend(body.challenge) },
    '/auth/signin-link': {
      post(call) {
        mail.require()
        // Links exist only for an address that is paused at this moment; without a pause the
        // password is the way in.
        if (pauses.wait(keyOf(call.body.email)) === 0) throw refuse(409, 'signin_not_delayed')
        return links.send(call)
      },
    },
    '/auth/signin-link/finish': { post: (call) => admit(call, links.redeem(call), 'signin_link') },
    '/auth/logout': {
      post({ session, reply, root }) {
        sessions.end(session)
        // An empty value with a lifetime of 0 makes the browser drop its cookie.
        setCookie(reply, root, 'session', '', 0)
      },
    },
    '/auth/refresh': {
      post({ body }) {
        const tokens = sessions.refresh(body.refresh_token)
        if (!tokens) throw refuse(401, 'unauthorized')
        return tokens
      },
    },
    '/me/password': {
      async put(call) {
        const { session, body } = call
        adultsOnly(session)
        insist(checkPassword('/new_password', body.new_password))
        // The current password or a passkey is handed to the proof before the new one is stored,
        // so a refusal leaves the old password in place.
        await proofs.require(call, { password: body.current_password, passkey: body.passkey })
        session.account.password = await keepSecret(body.new_password)
        // The session making the change is passed as the exception and stays open.
        return { ended_sessions: body.sign_out_others ? sessions.endAll(session.account.id, session) : 0 }
      },
    },
  }
}
