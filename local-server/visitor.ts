import type { Session } from './accounts/state.ts'
import { type Household, iso } from './household.ts'

/** The server's address as the caller sees it, also behind a proxy; without a trailing slash. */
export function rootOf(request: Request, base: string): string {
  const { protocol, host } = new URL(request.url)
  const outside = request.headers.get('X-Forwarded-Proto')
  return `${outside ? `${outside}:` : protocol}//${request.headers.get('Host') ?? host}${base}`.replace(/\/+$/, '')
}

/** The ports of a host share their cookies, so each server puts its own into the name. */
const nameOf = (kind: 'session' | 'device', root: string) => `orvan_${kind}${new URL(root).port}`

function readCookie(kind: 'session' | 'device', headers: Headers, root: string): string | undefined {
  const start = `${nameOf(kind, root)}=`
  const cookies = (headers.get('Cookie') ?? '').split(/;\s*/)
  return cookies.find((cookie) => cookie.startsWith(start))?.slice(start.length)
}

export function setCookie(
  reply: Headers,
  root: string,
  kind: 'session' | 'device',
  value: string,
  max_age_s: number,
): void {
  const { pathname, protocol } = new URL(root)
  const secure = protocol === 'https:' ? '; Secure' : ''
  reply.append(
    'Set-Cookie',
    `${nameOf(kind, root)}=${value}; Path=${pathname}; Max-Age=${max_age_s}; HttpOnly; SameSite=Lax${secure}`,
  )
}

/** The key that a browser keeps to be recognised at its next sign-in. */
export const deviceKeyOf = (headers: Headers, root: string): string | undefined => readCookie('device', headers, root)

const bearerOf = (headers: Headers) => /^Bearer (.+)$/.exec(headers.get('Authorization') ?? '')?.[1]

/** The sign-in that a browser holds. */
export const browserSession = (headers: Headers, root: string, { sessions }: Household): Session | undefined =>
  sessions.byToken(readCookie('session', headers, root) ?? '')

/** Who sends a request: by token, by cookie or, for pictures of native shells, by image grant. */
export function sessionOf(request: Request, root: string, household: Household): Session | undefined {
  const { sessions, now } = household
  const token = bearerOf(request.headers)
  const grant = (request.method === 'GET' && new URL(request.url).searchParams.get('g')) || ''
  const session =
    (token ? sessions.byToken(token) : browserSession(request.headers, root, household)) ?? sessions.byImageGrant(grant)
  if (session) {
    session.last_seen_at = now()
    session.account.last_active_at = now()
    session.device.last_seen_at = iso(now())
  }
  return session
}
