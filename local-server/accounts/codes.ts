/*
 * Keeps the mailed codes that wait to be typed back, each under a random challenge that the client
 * returns with the code. Sending opens a challenge, resending swaps it for a new one, and
 * redeeming closes it and tells whose it was. Everything lives in memory, so a restart forgets it.
 */
import type { CodeChallenge, CodeProof } from '#accounts/records.ts'
import { refuse } from '../handlers.ts'
import type { Household } from '../household.ts'
import { randomDigits, randomToken } from './secrets.ts'
import type { AccountState, SignInMethod } from './state.ts'

/**
 * Ten minutes, which the text of the mail also states; change both together.
 */
const LIFE_MS = 600_000
const TRIES = 5
const RESENDS = 3

interface Pending {
  account: AccountState
  /** The sign-in that waits for the code; absent for a proof of somebody who is signed in. */
  method: SignInMethod | undefined
  code: string
  /**
   * Wrong codes still allowed; at 0 even the right code is refused.
   */
  left: number
  resends: number
  expires_at: number
}

/** Six-digit codes that go out by mail and are typed back. */
export interface Codes {
  send(account: AccountState, method?: SignInMethod): CodeChallenge
  /** A new code in place of the old one, a few times. */
  resend(challenge: string): CodeChallenge
  redeem(proof: CodeProof): Pick<Pending, 'account' | 'method'>
}

export function createCodes({ now, mail }: Household): Codes {
  const pending = new Map<string, Pending>()

  const open = (account: AccountState, method: SignInMethod | undefined, resends: number): CodeChallenge => {
    const code = randomDigits(6)
    mail.send({ to: account.email, subject: `Your code: ${code}`, text: 'It works for 10 minutes.', code })
    const challenge = randomToken()
    pending.set(challenge, { account, method, code, left: TRIES, resends, expires_at: now() + LIFE_MS })
    return { challenge, email: account.email }
  }
  const find = (challenge: string): Pending => {
    const entry = pending.get(challenge)
    // Unknown, used up and expired challenges get the same answer.
    if (!entry || entry.left === 0 || entry.expires_at < now()) throw refuse(409, 'challenge_invalid')
    return entry
  }

  return {
    send: (account, method) => open(account, method, RESENDS),
    resend(challenge) {
      const { account, method, resends } = find(challenge)
      if (resends === 0) throw refuse(409, 'code_resend_limit')
      // The new code has five tries and ten minutes again, but one resend fewer: 3, 2, 1, 0, then
      // refusal. The old challenge goes only after the new mail was handed over, so it survives if
      // sending throws.
      const fresh = open(account, method, resends - 1)
      pending.delete(challenge)
      return fresh
    },
    redeem({ challenge, code }) {
      const entry = find(challenge)
      if (entry.code !== code) {
        // Counted before answering: the first wrong code reports 4 left, the fifth 0.
        entry.left--
        throw refuse(422, 'code_invalid', { params: { left: entry.left } })
      }
      pending.delete(challenge)
      return entry
    },
  }
}
