/**
 * Judges typed keys and contacts by their shape alone, without asking a server. The text is
 * trimmed before it is matched, and the contact checks are built from the site and mail patterns,
 * so blank text passes as a push subject or music contact but not as a mail address.
 */
export type TmdbKeyKind = 'v3' | 'v4' | 'unknown'

/** How `{"` begins in Base64, and with it every JSON Web Token. */
const TOKEN_START = 'eyJ'

export function tmdbKeyKind(text: string): TmdbKeyKind | undefined {
  const key = text.trim()
  // Blank text has no kind, which a caller can tell apart from `unknown`.
  if (!key) return
  if (key.startsWith(TOKEN_START)) return 'v4'
  return /^[0-9a-f]{32}$/i.test(key) ? 'v3' : 'unknown'
}

export const isMailAddress = (text: string): boolean => /^\S+@\S+\.\S+$/.test(text.trim())

const isBlankOrSite = (text: string) => /^(https:\/\/\S+)?$/.test(text.trim())

export const isPushSubject = (text: string): boolean => isBlankOrSite(text) || /^mailto:\S+@\S+$/.test(text.trim())

export const isMusicContact = (text: string): boolean => isBlankOrSite(text) || isMailAddress(text)
