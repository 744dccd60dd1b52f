import type { StepUpKind, StepUpProof } from '#accounts/records.ts'
import { Refusal, refuse } from '../handlers.ts'
import type { Household } from '../household.ts'
import type { Mailbox } from '../mailbox.ts'
import type { Codes } from './codes.ts'
import type { Ceremonies } from './passkeys/ceremonies.ts'
import { matches, type Secret } from './secrets.ts'
import { FRESH_MS } from './sessions.ts'
import type { AccountState, ProfileState, Session } from './state.ts'
import { createThrottle } from './throttle.ts'

/** What the account can prove itself with. */
export function proofsOf(account: AccountState, mail: Mailbox): StepUpKind[] {
  const proofs: StepUpKind[] = []
  if (account.passkeys.length > 0) proofs.push('passkey')
  if (mail.configured && account.email_verified) proofs.push('code')
  if (account.password) proofs.push('password')
  if (account.identities.length > 0) proofs.push('provider')
  return proofs
}

/** A request of somebody who is signed in. */
export interface SignedInCall {
  session: Session
  root: string
}

type AnyProof = { [Kind in keyof StepUpProof]?: StepUpProof[Kind] | undefined }

export interface Proofs {
  isFresh(session: Session): boolean
  /** Refuses a wrong proof, with 401 unless told otherwise. */
  verify(call: SignedInCall, proof: AnyProof, status?: number): Promise<void>
  /** The same, and the sign-in counts as freshly proven. */
  check(call: SignedInCall, proof: AnyProof): Promise<void>
  /**
   * Checks the PIN or the account's password for a profile, each with tries of its own. Any of the PINs will do.
   * Never refuses with 401: these requests carry no credentials of the sign-in, so it would end.
   */
  verifyProfile(
    session: Session,
    profile: ProfileState,
    proof: { pin?: string | undefined; password?: string | undefined },
    pins?: (Secret | undefined)[],
  ): Promise<void>
  /** For account changes: a proof with the request or within the last ten minutes. */
  require(call: SignedInCall, proof?: AnyProof): Promise<void>
}

export function createProofs({ now }: Household, codes: Codes, ceremonies: Ceremonies): Proofs {
  const wrong = createThrottle(now, 5, 60)

  async function holds({ session: { account }, root }: SignedInCall, proof: AnyProof): Promise<boolean> {
    if (proof.passkey) return ceremonies.answered(proof.passkey, root).account === account
    if (proof.code) return codes.redeem(proof.code).account === account
    return matches(account.password, proof.password)
  }

  const proofs: Proofs = {
    isFresh: ({ proven_at }) => now() - proven_at < FRESH_MS,
    async verify(call, proof, status = 401) {
      const { id } = call.session.account
      wrong.check(id)
      const held = await holds(call, proof).catch((error: unknown) => {
        if (error instanceof Refusal && error.code !== 'invalid_credentials') throw error
        return false
      })
      if (!held) {
        wrong.failed(id)
        throw refuse(status, 'invalid_credentials')
      }
      wrong.succeeded(id)
    },
    async check(call, proof) {
      await proofs.verify(call, proof)
      const { session } = call
      session.proven_at = now()
      session.proven_by = proof.passkey ? 'passkey' : proof.code ? 'code' : 'password'
    },
    async verifyProfile({ account }, profile, { pin, password }, pins = [profile.pin]) {
      if (!pin && !password) throw refuse(403, 'pin_required')
      const kind = pin ? 'pin' : 'password'
      const key = `${profile.id} ${kind}`
      wrong.check(key)
      const secrets = pin ? pins : [account.password]
      const held = await Promise.all(secrets.map((secret) => matches(secret, pin || password)))
      if (!held.includes(true)) {
        wrong.failed(key)
        throw refuse(403, `invalid_${kind}`)
      }
      wrong.succeeded(key)
    },
    async require(call, proof = {}) {
      if (proof.passkey || proof.code || proof.password !== undefined) await proofs.check(call, proof)
      else if (!proofs.isFresh(call.session)) throw refuse(403, 'reauth_required')
    },
  }
  return proofs
}
