/*
 * Keeps the open sessions in memory and issues the random secrets that lead to them. Each secret
 * is stored only as a digest, in one of three maps by use, so a refresh token opens nothing when
 * offered as an access token. A session has to come from open() before cookie() or tokens() issue
 * grants for it, and lookups then go through one check of the session's end and the grant's
 * expiry.
 */
import type { BearerTokens } from '#core/api/records.ts'
import type { Hub } from '../hub.ts'
import { digest, randomId, randomToken } from './secrets.ts'
import type { Session } from './state.ts'

const MINUTE = 60_000
const COOKIE_LIFE_S = 90 * 86_400

/** An account change needs a proof of the last ten minutes, administration one of the last thirty. */
export const FRESH_MS = 10 * MINUTE
export const ADMIN_FRESH_MS = 30 * MINUTE

interface Grant {
  session: Session
  expires_at: number
}

export interface Sessions {
  open(session: Omit<Session, 'id' | 'proven_at' | 'proven_by' | 'last_seen_at' | 'ended'>): Session
  /** A value for the session cookie. */
  cookie(session: Session): { value: string; max_age_s: number }
  tokens(session: Session): BearerTokens
  /** A new token set for a refresh token that still holds; each works once. */
  refresh(token: string): BearerTokens | undefined
  byToken(token: string): Session | undefined
  /** Image addresses of native shells carry a grant instead of a token. */
  byImageGrant(grant: string): Session | undefined
  of(accountId: string): Session[]
  end(session: Session): void
  endAll(accountId: string, except?: Session): number
}

export function createSessions(now: () => number, hub: Hub, life: { access_token_s: number }): Sessions {
  const all = new Set<Session>()
  // Digest of the secret -> what it opens.
  const access = new Map<string, Grant>()
  const refreshes = new Map<string, Grant>()
  const images = new Map<string, Grant>()

  const issue = (store: Map<string, Grant>, session: Session, life_s: number): string => {
    const token = randomToken()
    // Lifetimes come in seconds while the clock runs in milliseconds: 900 s adds 900,000.
    store.set(digest(token), { session, expires_at: now() + life_s * 1000 })
    return token
  }
  const find = (store: Map<string, Grant>, token: string): Session | undefined => {
    const key = digest(token)
    const grant = store.get(key)
    if (!grant) return
    // A grant is dead at the very millisecond of expires_at. The lookup that meets a dead one also
    // removes it.
    if (!grant.session.ended && grant.expires_at > now()) return grant.session
    store.delete(key)
  }

  const sessions: Sessions = {
    open(fields) {
      const times = { proven_at: now(), last_seen_at: now() }
      // Opening counts as a proof, so a new session starts out fresh for FRESH_MS and
      // ADMIN_FRESH_MS.
      const session = { ...fields, ...times, id: randomId(), proven_by: fields.method, ended: false }
      all.add(session)
      return session
    },
    // Shares the map of the access tokens, so byToken() accepts a cookie value too; only the
    // lifetime differs.
    cookie: (session) => ({ value: issue(access, session, COOKIE_LIFE_S), max_age_s: COOKIE_LIFE_S }),
    tokens: (session) => ({
      access_token: issue(access, session, life.access_token_s),
      refresh_token: issue(refreshes, session, COOKIE_LIFE_S),
      expires_in_s: life.access_token_s,
      image_grant: issue(images, session, COOKIE_LIFE_S),
    }),
    refresh(token) {
      const session = find(refreshes, token)
      // Deleted whether or not it still held, which makes a second use fail.
      refreshes.delete(digest(token))
      return session && sessions.tokens(session)
    },
    byToken: (token) => find(access, token),
    byImageGrant: (grant) => find(images, grant),
    of: (accountId) => [...all].filter(({ account }) => account.id === accountId),
    end(session) {
      // Grants point to this same object, so the flag disables them without a search through the
      // maps.
      session.ended = true
      all.delete(session)
      hub.end(session)
    },
    endAll(accountId, except) {
      const ending = sessions.of(accountId).filter((session) => session !== except)
      ending.forEach(sessions.end)
      return ending.length
    },
  }
  return sessions
}
