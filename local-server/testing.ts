/*
 * Sets up the sample household with its features and API in memory, so that tests send requests
 * without a network. The accounts are seeded before the invitations, and the API is created last.
 * Each asker keeps its own cookies and so acts as a separate browser, while all askers of one call
 * work on the same household.
 */
import { seedAccounts, seedInvitations } from './accounts/seed.ts'
import { createFeatures } from './features.ts'
import type { AnyHandlers } from './handlers.ts'
import { createHousehold } from './household.ts'
import { createApi } from './router.ts'

interface Answer {
  status: number
  headers: Headers
  // biome-ignore lint/suspicious/noExplicitAny: tests say what they expect of it
  body: any
}

export type Ask = (method: string, path: string, body?: unknown, headers?: Record<string, string>) => Promise<Answer>

/** The sample household behind its API, without a socket; `more` adds handlers that only a test needs. */
export async function openHousehold(more: AnyHandlers = {}) {
  const household = createHousehold()
  const { handlers, open, invitations, commands } = createFeatures(household)
  await seedAccounts(household)
  seedInvitations(household, invitations)
  household.settings.public_url = 'http://localhost'
  const api = createApi({ handlers: { ...handlers, ...more }, open, household, base: '' })

  /** A browser with cookies of its own. */
  function browser(): Ask {
    const cookies = new Map<string, string>()
    return async (method, path, body, headers = {}) => {
      // A Blob is sent as it is and, like a request without a body, gets no JSON content type.
      // Anything else is turned into JSON.
      const raw = body === undefined || body instanceof Blob
      const answer = await api.request(path, {
        method,
        headers: {
          Cookie: [...cookies].map((cookie) => cookie.join('=')).join('; '),
          ...(!raw && { 'Content-Type': 'application/json' }),
          ...headers,
        },
        ...(body !== undefined && { body: raw ? (body as Blob) : JSON.stringify(body) }),
      })
      // Keeps only name and value: `a=b; Path=/` is stored as `a` with `b`. Attributes such as
      // Max-Age are ignored, so cookies do not expire here.
      for (const cookie of answer.headers.getSetCookie()) {
        const [, name = '', value = ''] = /^([^=]+)=([^;]*)/.exec(cookie) ?? []
        cookies.set(name, value)
      }
      // The text is parsed only if it begins with a bracket, a brace or a quote. A bare number or
      // `true` stays a string, as does an empty body.
      const text = await answer.text()
      return {
        status: answer.status,
        headers: answer.headers,
        body: text && /^[[{"]/.test(text) ? JSON.parse(text) : text,
      }
    }
  }

  /** A browser that signed in with a password. */
  async function signedIn(email: string, password: string): Promise<Ask> {
    const ask = browser()
    // The answer is not looked at, so a failed sign-in still gives an asker, just one without a
    // session. Tests rely on this to show that somebody is kept out.
    await ask('POST', '/auth/password/login', { email, password })
    return ask
  }

  return {
    household,
    control: commands,
    browser,
    signedIn,
    anna: () => signedIn('anna@orvan.test', 'harbour lights'),
    daniel: () => signedIn('daniel@orvan.test', 'paper boats'),
    lastMail: (to: string) => household.mail.mails.find((mail) => mail.to === to),
  }
}
