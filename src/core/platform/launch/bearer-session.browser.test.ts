/*
 * Checks how the session in a shell adds its token to requests, renews it, and stores or drops the
 * sign-in. `signedIn` builds a session over a fake secret store, clock and server, and records
 * what reaches that server. Tokens are numbered by issue, so a1 or a2 in a recorded request tells
 * which renewal it came after. Tests replace entries in `answers`, move `world.now` or lock the
 * key store to bring about the case they need.
 */
import { afterEach, beforeEach, expect, test } from 'vitest'
import { signingIn, withProof } from '../../api/traits.ts'
import { deferred } from '../../testing/deferred.ts'
import { shellLink } from '../native-shell.ts'
import { BearerSession } from './bearer-session.ts'

const ROOT = 'https://media.test/orvan'
const API = `${ROOT}/api/v1`

beforeEach(() => void Object.assign(shellLink, { root: ROOT }))
// The link is shared by the whole module and localStorage keeps the device's mark, so both would
// leak into the next test.
afterEach(() => {
  localStorage.clear()
  Object.assign(shellLink, { root: undefined, img: '', seenAs: undefined })
})

/**
 * The lifetime of 60 seconds goes with the clock below: at 50,000 ms a token counts as near its
 * end but has not run out.
 */
const tokens = (n: number) => ({
  access_token: `a${n}`,
  refresh_token: `r${n}`,
  expires_in_s: 60,
  image_grant: `g/${n}`,
})
const refusal = (code: string, status = 401) => Response.json({ code, message_key: code, request_id: '1' }, { status })

type Answer = (sent: { token?: string }) => Response | Promise<Response>

/** A session that was signed in before, with a server that answers what `answers` holds for a path. */
async function signedIn() {
  // Only a refresh token is kept at first, so the first request has to fetch a1 before it can go
  // out.
  const kept = new Map([['refresh:s', 'r0']])
  const world = { now: 0, locked: false }
  let issued = 0
  const answers: Record<string, Answer> = { '/auth/refresh': () => Response.json(tokens(++issued)) }
  const sent: { path: string; token?: string; body: string; credentials: string }[] = []
  // While the store is locked, reading, writing and deleting all reject, and nothing in `kept`
  // changes.
  const open = async <T>(use: () => T) => (world.locked ? Promise.reject(new Error('locked')) : use())
  const session = new BearerSession({
    serverId: 's',
    deviceName: 'Orvan for macOS',
    now: () => world.now,
    secrets: {
      get: (name) => open(() => kept.get(name)),
      set: (name, value) => open(() => void kept.set(name, value)),
      delete: (name) => open(() => void kept.delete(name)),
    },
    async fetch(input, init) {
      const request = new Request(input, init)
      const path = request.url.replace(API, '')
      const token = request.headers.get('Authorization')?.replace('Bearer ', '')
      // Reading the body uses up the request, so a second sending shows its body only if the
      // session sent a clone the first time.
      sent.push({ path, token, body: await request.text(), credentials: request.credentials })
      // A path without an entry gets an empty JSON object with status 200, which counts as success
      // but brings no tokens.
      return answers[path]?.({ token }) ?? Response.json({})
    },
  })
  // Restoring reads the secrets and sends nothing; the renewal waits for the first request.
  await session.restore()
  const ask = (path: string, method = 'GET', body?: string, traits?: typeof withProof) => {
    const request = new Request(API + path, { method, body })
    // biome-ignore lint/suspicious/noExplicitAny: of what the client hands over, only the request counts
    for (const { onRequest } of traits?.middleware ?? []) void onRequest?.({ request } as any)
    // The session builds a new request from this one, so the test also shows that the traits are
    // carried over.
    return session.fetch(request, { redirect: 'manual' })
  }
  const sentTo = (path: string) => sent.filter((each) => each.path === path)
  return { session, kept, world, answers, sent, sentTo, ask }
}

test('requests that find the token near its end share one renewal, and so does the hub', async () => {
  const { ask, session, world, sentTo, kept } = await signedIn()
  await ask('/me')
  world.now = 50_000
  // Three callers want a fresh token at once. Separate renewals would count up to a4 and might
  // leave some of them with an older token.
  const [protocols] = await Promise.all([session.protocols(), ask('/me'), ask('/me')])
  expect(protocols).toEqual(['orvan.bearer.a2'])
  expect(sentTo('/me')).toMatchObject(['a1', 'a2', 'a2'].map((token) => ({ token, credentials: 'omit' })))
  // The grant 'g/2' goes into a query, so its slash is encoded.
  expect([kept.get('refresh:s'), shellLink.img]).toEqual(['r2', '&g=g%2F2'])
})

test('the last words of a page wait for no renewal', async () => {
  const { ask, answers, session, world, sentTo } = await signedIn()
  await ask('/me')
  world.now = 50_000
  // This renewal never settles, so a keepalive request that waited for it would hang the test.
  answers['/auth/refresh'] = () => new Promise(() => {})
  await session.fetch(new Request(`${API}/playback/film/stop`, { method: 'POST', body: '{}', keepalive: true }))
  expect(sentTo('/playback/film/stop')).toMatchObject([{ token: 'a1' }])
})

test('a refused token is renewed and the request sent once more with its body', async () => {
  const { ask, answers, sentTo } = await signedIn()
  // Refuses a2 as well: the session must hand back the second 401 and not go on renewing.
  answers['/lists'] = () => refusal('unauthorized')
  expect((await ask('/lists', 'POST', 'body')).status).toBe(401)
  expect(sentTo('/lists')).toMatchObject(['a1', 'a2'].map((token) => ({ token, body: 'body' })))
})

// A wrong code or PIN says nothing about the token, and a second sending would use up another of
// the user's tries. Where a proof always goes along, only 'unauthorized' is taken as a refusal of
// the token, so the last row is sent twice.
test.each([
  ['/me/step-up', withProof, 'invalid_code', 1],
  ['/profiles/1/select', undefined, 'invalid_pin', 1],
  ['/auth/signin-link/finish', signingIn, 'invalid_code', 1],
  ['/me/step-up', withProof, 'unauthorized', 2],
])('%s (%j) refused with %s is sent %i time(s)', async (path, traits, code, times) => {
  const { ask, answers, sentTo } = await signedIn()
  answers[path] = () => refusal(code)
  // The page can still read the body, although the session has looked at the code in it.
  expect(await (await ask(path, 'POST', '{}', traits)).json()).toMatchObject({ code })
  expect(sentTo(path)).toHaveLength(times)
})

// Only a refusal that carries the server's own code ends the sign-in. A bare 401 from something in
// between proves nothing about the refresh token.
test.each([
  ['no answer', () => Promise.reject(new TypeError('offline')), true],
  ["a proxy's refusal", () => new Response('no', { status: 401 }), true],
  ['a failing server', () => refusal('unavailable', 503), true],
  ["the server's refusal", () => refusal('unauthorized'), false],
])('a renewal that meets %s drops the sign-in only when it is void', async (_, answer, keeps) => {
  const { ask, answers, session, kept } = await signedIn()
  answers['/auth/refresh'] = answer
  await ask('/me')
  expect([session.signedIn, kept.has('refresh:s')]).toEqual([keeps, keeps])
  // The hub has to try again later instead of being refused for good.
  expect(await session.protocols().catch(() => 'later')).toEqual(keeps ? 'later' : [])
})

test('the late refusal of an old refresh token does not end a new sign-in', async () => {
  const { ask, answers, session, kept } = await signedIn()
  const late = deferred<Response>()
  // Holds back the answer to the renewal with r0 until the new sign-in has stored r7.
  answers['/auth/refresh'] = () => late.promise
  const asking = ask('/me')
  await session.accept({ tokens: tokens(7) })
  // The refusal belongs to r0. If it cleared whatever is kept by now, the user would be signed out
  // right after signing in.
  late.resolve(refusal('unauthorized'))
  await asking
  expect(kept.get('refresh:s')).toBe('r7')
})

test('a token that a locked key store refused is stored once it opens', async () => {
  const { ask, world, kept, sentTo } = await signedIn()
  world.locked = true
  // The renewal works but r1 cannot be stored, so for now it exists in memory only.
  await ask('/me')
  world.locked = false
  // a1 is still good and no renewal is due, so the session has to try the storing again by itself;
  // otherwise r0 would stay in the store.
  await ask('/me')
  expect(sentTo('/me')).toMatchObject([{ token: 'a1' }, { token: 'a1' }])
  expect(kept.get('refresh:s')).toBe('r1')
})

test('signing out drops the tokens once the server has done so, and the device key goes with the next sign-in', async () => {
  const { ask, answers, kept, sentTo, session } = await signedIn()
  // This reply wraps its tokens in `sign_in`, whereas others carry them at the top; the session
  // takes both.
  answers['/auth/device/poll'] = () => Response.json({ sign_in: { tokens: tokens(5), device_key: 'key' } })
  answers['/auth/logout'] = () => Promise.reject(new TypeError('offline'))
  expect(await (await ask('/auth/device/poll', 'POST', undefined, signingIn)).json()).toHaveProperty('sign_in')
  // Neither a lost connection nor a 503 shows that the server ended the session, so the tokens
  // stay for another try.
  await expect(ask('/auth/logout', 'POST')).rejects.toThrow('offline')
  answers['/auth/logout'] = () => refusal('unavailable', 503)
  await ask('/auth/logout', 'POST')
  expect([session.signedIn, kept.get('refresh:s')]).toEqual([true, 'r5'])
  answers['/auth/logout'] = () => new Response(null, { status: 204 })
  await ask('/auth/logout', 'POST')
  // The third attempt still carries a5, since the tokens are dropped only after the answer. The
  // device key remains, as it belongs to the device and not to the sign-in.
  expect([sentTo('/auth/logout')[2]?.token, [...kept], shellLink.img]).toEqual(['a5', [['device:s', 'key']], ''])

  await ask('/auth/password/login', 'POST', '{"email":"a@b.test","token_delivery":"cookie"}', signingIn)
  // The session overrides the page's wish for a cookie and adds the device's name and key, while
  // other fields pass through.
  expect(JSON.parse(sentTo('/auth/password/login')[0]?.body ?? '')).toEqual({
    email: 'a@b.test',
    token_delivery: 'bearer',
    device_name: 'Orvan for macOS',
    device_key: 'key',
  })
  // The login was answered with an empty object, and without tokens there is no sign-in.
  expect(session.signedIn).toBe(false)
})

test('only another device key makes this a new device for the server', async () => {
  const { session } = await signedIn()
  const seen = [shellLink.seenAs]
  for (const device_key of ['key', 'key', 'other']) {
    await session.accept({ tokens: tokens(1), device_key })
    // Restoring reads the mark back from localStorage, so this also covers a later start of the
    // app.
    await session.restore()
    seen.push(shellLink.seenAs)
  }
  // Each entry becomes the index of its first equal: none at first, one mark shared by both uses
  // of 'key', and a new one for 'other'.
  expect(seen.map((each) => seen.indexOf(each))).toEqual([0, 1, 1, 3])
})

test('other origins and the calls of guests get no token', async () => {
  const { session, sent } = await signedIn()
  // The first address begins with the server's origin as text but names another host, so the
  // comparison has to include the slash after the origin. The other two are paths for guests on
  // the server itself.
  for (const address of ['https://media.test.other.test/', `${ROOT}/p/link`, `${ROOT}/m/g/file`]) {
    await session.fetch(address)
  }
  expect(sent.map(({ token }) => token)).toEqual([undefined, undefined, undefined])
})
