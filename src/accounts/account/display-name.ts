import type { Message } from '#core/api/errors.ts'
import { profileColors } from '../profiles/rules.ts'

const LONGEST = 40

export const normalizeDisplayName = (text: string): string => text.trim().replace(/\s+/g, ' ')

export function checkDisplayName(text: string): Message | undefined {
  const { length } = [...normalizeDisplayName(text)]
  if (length === 0 || length > LONGEST) return { key: 'account.profile.nameBad' }
  return
}

/** The colour behind the initial of an account without a picture; always the same for an account. */
export function accountColor(account: { id: string } | undefined): string {
  let hash = 0
  for (const character of account?.id ?? '') hash = (Math.imul(hash, 31) + character.charCodeAt(0)) >>> 0
  return profileColors[hash % profileColors.length] as string
}
