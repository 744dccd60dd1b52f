import { api } from '#core/api/client.ts'
import type { EmailStatus, PasskeyAssertion } from '../records.ts'

/** How the account proves itself for a change: `fresh` needs nothing more, `stale` a new sign-in. */
export type ProofKind = 'password' | 'passkey' | 'fresh' | 'stale'

/** What a change adds to its request; nothing after a fresh sign-in. */
export interface AccountProof {
  password?: string
  passkey?: PasskeyAssertion
}

export function accountProofKind(status: EmailStatus | undefined): ProofKind | undefined {
  if (!status) return
  if (status.password) return 'password'
  if (status.passkey) return 'passkey'
  return status.fresh_sign_in ? 'fresh' : 'stale'
}

/** The passkey proved nothing, for whatever reason. */
export class PasskeyRefused extends Error {
  override name = 'PasskeyRefused'
}

/** Asks for a passkey of the account. */
export async function passkeyProof(): Promise<PasskeyAssertion> {
  const { PasskeyCancelled, proveWithPasskey } = await import('../signin/passkeys.ts')
  return proveWithPasskey(api()).catch((error) => {
    throw error instanceof PasskeyCancelled ? error : new PasskeyRefused('passkey', { cause: error })
  })
}
