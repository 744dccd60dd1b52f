/*
 * Signs in a device through a second one that already has a session. The device starts a request
 * and polls with its long device code, while a person looks up the short user code and approves or
 * denies it. Both sides meet in one entry of an in-memory set, where the answer is written once
 * and then collected by the poll. The sign-in itself happens in that poll, not in the approval.
 */
import type { SignInExchanges } from '#accounts/exchanges.ts'
import type { DeviceKind } from '#accounts/records.ts'
import { type Handlers, refuse } from '../../handlers.ts'
import { iso } from '../../household.ts'
import { isWithin } from '../profiles.ts'
import { randomLetters, randomToken } from '../secrets.ts'
import type { AccountState, ProfileState } from '../state.ts'
import type { Tools } from '../tools.ts'
import { describeAgent } from './agents.ts'
import { checkDeviceLimit, signIn } from './sign-in.ts'

type Exchanges = Pick<
  SignInExchanges,
  | '/auth/device/start'
  | '/auth/device/poll'
  | '/link/{user_code}'
  | '/link/{user_code}/approve'
  | '/link/{user_code}/deny'
>

const LIFE_MS = 600_000
const INTERVAL_S = 3

interface Waiting {
  device_code: string
  user_code: string
  agent: { name: string; kind: DeviceKind }
  ip: string
  requested_at: number
  /**
   * Absent while nobody has decided, which the poll reports as pending.
   */
  answer?: 'denied' | { account: AccountState; profile: ProfileState }
}

/** Devices without a keyboard show a code, which somebody who is signed in approves. */
export function deviceCodeHandlers({ household, proofs }: Tools): Handlers<Exchanges> {
  const { now } = household
  const waiting = new Set<Waiting>()

  // At exactly ten minutes after the request an entry no longer counts as alive.
  const isAlive = (entry: Waiting) => entry.requested_at + LIFE_MS > now()
  const find = (typed: string): Waiting => {
    // Case, spaces and hyphens don't matter: "abcd efgh" and "ABCD-EFGH" both become "ABCDEFGH".
    const code = typed.replace(/[^a-z]/gi, '').toUpperCase()
    const entry = [...waiting].find(({ user_code }) => user_code.replace('-', '') === code)
    // Unknown, expired and already answered codes get the same refusal, so a decision can't be
    // changed through a later call.
    if (!entry || entry.answer || !isAlive(entry)) throw refuse(404, 'not_found')
    return entry
  }

  return {
    '/auth/device/start': {
      post({ body, headers, ip, root }) {
        const agent = describeAgent(headers.get('User-Agent') ?? '')
        // The lookbehind matches the empty spot after the fourth letter, so ABCDEFGH becomes
        // ABCD-EFGH.
        const user_code = randomLetters(8).replace(/(?<=^.{4})/, '-')
        const entry: Waiting = {
          device_code: randomToken(),
          user_code,
          agent: body.device_kind ? { name: `TV, ${agent.name}`, kind: body.device_kind } : agent,
          ip,
          requested_at: now(),
        }
        waiting.add(entry)
        return {
          device_code: entry.device_code,
          user_code,
          verification_uri: `${root}/link`,
          verification_uri_complete: `${root}/link?code=${user_code}`,
          interval_s: INTERVAL_S,
        }
      },
    },
    '/auth/device/poll': {
      post(call) {
        const entry = [...waiting].find(({ device_code }) => device_code === call.body.device_code)
        // Also for a code from before a restart: an error would leave the device asking for ever.
        if (!entry || !isAlive(entry)) return { status: 'expired' }
        if (!entry.answer) return { status: 'pending' }
        // An answer is handed over once; another poll with the same device code finds nothing and
        // reports expired.
        waiting.delete(entry)
        if (entry.answer === 'denied') return { status: 'denied' }
        const { account, profile } = entry.answer
        // The call here is the polling device's own, so the session is opened for that device and
        // not for the approver's.
        const sign_in = signIn(household, call, account, 'device_code', { profile, kind: entry.agent.kind })
        return { status: 'approved', sign_in }
      },
    },
    '/link/{user_code}': {
      get({ session: _, path }) {
        const { user_code, agent, ip, requested_at } = find(path.user_code)
        return { user_code, agent_name: agent.name, network: ip, requested_at: iso(requested_at) }
      },
    },
    '/link/{user_code}/approve': {
      async post(call) {
        const { session, path, body } = call
        const entry = find(path.user_code)
        // Searched only in the approver's account, so a profile id of another account ends in
        // not_found.
        const profile = session.account.profiles.find(({ id }) => id === body.profile_id)
        if (!profile) throw refuse(404, 'not_found')
        // A session bound to a profile can pass on only what isWithin allows for it.
        if (session.profile && !isWithin(profile, session.profile)) throw refuse(403, 'kids_restricted')
        await proofs.require(call)
        checkDeviceLimit(household, session.account)
        if (profile.pin) await proofs.verifyProfile(session, profile, { pin: body.pin })
        // Set last, after the proof, the device limit and the PIN; if one of them throws, the
        // entry stays pending and can be approved again.
        entry.answer = { account: session.account, profile }
      },
    },
    '/link/{user_code}/deny': {
      post({ session: _, path }) {
        find(path.user_code).answer = 'denied'
      },
    },
  }
}
