import { shellKind } from './native-shell.ts'

/** What stands in the way of passkeys on this page; nothing when they can be used. */
export function passkeySupport(): 'unsupported' | 'insecure' | undefined {
  if (typeof window === 'undefined' || shellKind) return 'unsupported'
  // Asked first: browsers hide the whole interface on plain HTTP.
  if (!isSecureContext) return 'insecure'
  if (typeof PublicKeyCredential === 'undefined' || !navigator.credentials) return 'unsupported'
  return
}
