import { invalid } from '../handlers.ts'
import type { Household } from '../household.ts'
import { digest, randomLetters, randomToken } from './secrets.ts'
import type { AccountState } from './state.ts'

const HOUR = 3_600_000

/** What a mailed link can do, and how long it works. */
const life = { reset: HOUR, verify: 24 * HOUR, confirm_email: 24 * HOUR, report_email: 14 * 24 * HOUR }

export type LinkKind = keyof typeof life

interface Link {
  kind: LinkKind
  account: AccountState
  expires_at: number
}

/** Letters typed with or without their hyphens are the same code. */
export function normalizeCode(typed: string): string {
  const letters = typed.replace(/[\s-]/g, '')
  return /^[a-z]{12}$/i.test(letters) ? letters.toUpperCase() : typed.trim()
}

export const showCode = (code: string): string => code.replace(/(.{4})(?=.)/g, '$1-')

/** Single-use tokens that travel in mails. */
export interface Links {
  /** Earlier tokens of the same kind stop working. */
  issue(kind: LinkKind, account: AccountState, form?: 'token' | 'code'): string
  /** Refuses a dead token. */
  find(kind: LinkKind, token: string): AccountState
  /** The same, and the token is used up. */
  take(kind: LinkKind, token: string): AccountState
  drop(kind: LinkKind, account: AccountState): void
}

export function createLinks({ now }: Household): Links {
  const links = new Map<string, Link>()
  const find = (kind: LinkKind, token: string): AccountState => {
    const link = links.get(digest(normalizeCode(token)))
    if (link?.kind !== kind || link.expires_at < now()) {
      throw invalid({ '/token': 'expired' })
    }
    return link.account
  }
  const drop = (kind: LinkKind, account: AccountState) => {
    for (const [key, link] of links) if (link.kind === kind && link.account === account) links.delete(key)
  }
  return {
    issue(kind, account, form = 'token') {
      drop(kind, account)
      const token = form === 'code' ? randomLetters(12) : randomToken()
      links.set(digest(token), { kind, account, expires_at: now() + life[kind] })
      return token
    },
    find,
    take(kind, token) {
      const account = find(kind, token)
      links.delete(digest(normalizeCode(token)))
      return account
    },
    drop,
  }
}
