import { passkeySupport } from '#core/platform/passkey-support.ts'
import type { StepUpKind } from '../records.ts'

const inOrder: readonly StepUpKind[] = ['passkey', 'code', 'password', 'provider']

/** The proofs that this page can offer, of a list or of the comma-separated text of a refusal. */
export function proofKinds(
  kinds: readonly string[] | string | undefined,
  passkeys = passkeySupport() === undefined,
): StepUpKind[] {
  const given = typeof kinds === 'string' ? kinds.split(',') : (kinds ?? [])
  return inOrder.filter((kind) => given.includes(kind) && (kind !== 'passkey' || passkeys))
}
