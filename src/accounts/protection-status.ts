import type { SecurityStatus } from './records.ts'

/** The part of the account screen that the reminder and other hints lead to. */
export const PROTECTION_PATH = '/settings/account?section=protection'

const hasPasskey = (status: SecurityStatus) => status.proofs.includes('passkey')

/** A stolen password is all it takes to get in. */
export const isUnprotected = (status: SecurityStatus): boolean => !status.signin_code && !hasPasskey(status)

/** The key of the text that names the account's protection. */
export function protectionStatusKey(status: SecurityStatus): string {
  const passkey = hasPasskey(status)
  if (status.signin_code) return `account.security.status.${passkey ? 'both' : 'codes'}`
  if (passkey) return 'account.security.status.passkey'
  return `account.security.status.${status.has_password && status.password_signin ? 'password' : 'none'}`
}
