import type { CodeChallenge } from '#accounts/records.ts'
import { refuse } from '../../handlers.ts'
import type { Household } from '../../household.ts'
import { deviceKeyOf } from '../../visitor.ts'
import { normalizeCode, showCode } from '../links.ts'
import { digest, randomLetters, randomToken } from '../secrets.ts'
import type { AccountState } from '../state.ts'
import { rememberDevice, type SignInCall } from './sign-in.ts'

const LIFE_MS = 900_000

interface Pending {
  account: AccountState | undefined
  code: string
  /** Digest of the link's token. */
  token: string
  /** The browser that asked: the link works only there. */
  browser: string
  left: number
  expires_at: number
}

/** Mailed links that sign in while password sign-in is paused for an address. */
export function createSignInLinks({ accountByEmail, mail, now }: Household) {
  const pending = new Map<string, Pending>()

  return {
    /** Answers the same whether or not the address has an account. */
    send(call: SignInCall & { body: { email: string } }): CodeChallenge {
      const email = call.body.email.trim()
      const account = accountByEmail(email)
      const code = randomLetters(12)
      const token = randomToken()
      const browser = deviceKeyOf(call.headers, call.root) ?? randomToken()
      if (call.body.token_delivery !== 'bearer') rememberDevice(call, browser)
      if (account?.password) {
        mail.send({
          to: account.email,
          subject: 'Sign in to Orvan',
          text: `Open the link in the browser that asked for it, or enter the code ${showCode(code)} there. Both work for 15 minutes.`,
          code: showCode(code),
          token,
          path: `/signin?token=${token}`,
        })
      }
      const challenge = randomToken()
      const expires_at = now() + LIFE_MS
      pending.set(challenge, { account, code, token: digest(token), browser, left: 5, expires_at })
      return { challenge, email }
    },
    /** A typed code comes with its challenge, the token of an opened link without. */
    redeem({ body, headers, root }: SignInCall & { body: { code: string; challenge?: string } }): AccountState {
      const opened = [...pending].find(([, entry]) => entry.token === digest(body.code))
      const challenge = body.challenge ?? opened?.[0] ?? ''
      const entry = pending.get(challenge)
      const elsewhere = !body.challenge && entry?.browser !== deviceKeyOf(headers, root)
      if (!entry || entry.left === 0 || entry.expires_at < now() || elsewhere) throw refuse(409, 'challenge_invalid')
      const right = body.challenge ? entry.code === normalizeCode(body.code) : true
      if (!right || !entry.account) {
        entry.left--
        throw refuse(422, 'code_invalid', { params: { left: entry.left } })
      }
      pending.delete(challenge)
      return entry.account
    },
  }
}
