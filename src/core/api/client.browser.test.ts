/*
 * Checks how the page's API client handles refusals, lost connections, fresh proofs and a change
 * of viewer, in a browser with `fetch` replaced. A test either sets `server`, which answers each
 * request after it was noted in `requests`, or hands its answers to `answerApi`. Session, profiles
 * and connectivity are the page's real shared modules, so a test first brings them into the state
 * it needs and then looks at what the client made of them.
 */
import { beforeEach, describe, expect, onTestFinished, test, vi } from 'vitest'
import { handOver } from '../app/begun.ts'
import { connectivity } from '../app/connectivity.svelte.ts'
import { type Profile, profileState } from '../app/profiles.svelte.ts'
import { type Account, session } from '../app/session.svelte.ts'
import { shellLink } from '../platform/native-shell.ts'
import { features } from '../shell/features.ts'
import { answerApi } from '../testing/api.ts'
import { deferred } from '../testing/deferred.ts'
import { type ApiClient, type ApiError, api, call, createApiClient, createPageClient } from './client.ts'
import { perhapsWithProof, within, withProof } from './traits.ts'

interface Exchanges {
  '/things': { get: { answer: { ok: boolean } }; post: { body: { name: string }; answer: { ok: boolean } } }
  '/admin/things': { post: { body: { name: string }; answer: { ok: boolean } } }
  '/things/{id}': { get: { path: { id: string }; answer: { ok: boolean } } }
}

const client = createPageClient<ApiClient<Exchanges>>()

const json = (status: number, body: object = { ok: true }) => Response.json(body, { status })
const refusal = (status: number, code: string, params = {}) =>
  json(status, { code, message_key: `error.${code}`, request_id: 'r', params })

let server: (request: Request) => Promise<Response> | Response
const requests: Request[] = []

beforeEach(() => {
  requests.length = 0
  vi.spyOn(globalThis, 'fetch').mockImplementation(async (request) => {
    requests.push(request as Request)
    return server(request as Request)
  })
})

/**
 * Turns a failed call into its error, so that a test can look into it; a call that succeeds fails
 * the test.
 */
const failure = (pending: Promise<unknown>): Promise<ApiError> =>
  pending.then(
    () => expect.unreachable('the call must fail'),
    (error) => error,
  )

test('every request names the client and itself, and a refusal keeps that name', async () => {
  // This body lacks `code`, `message_key` and `request_id`, so it is no envelope. The error gets a
  // general code, and its request id comes from the request, as the answer has none.
  server = () => json(404, { detail: 'no envelope' })
  // The client overwrites this header whatever the caller put there; a request id that is already
  // set would be kept.
  const headers = { 'X-Orvan-Client': 'mine' }
  const error = await failure(call(client.GET('/things', { headers })))
  const [request] = requests
  expect(request?.headers.get('X-Orvan-Client')).toMatch(/^web\//)
  expect(request?.headers.get('X-Request-Id')).toMatch(/^[0-9a-f]{32}$/)
  expect(error).toMatchObject({
    status: 404,
    code: 'unexpected_response',
    params: { status: 404 },
    requestId: request?.headers.get('X-Request-Id'),
  })
})

test.each(['.', '..'])('a path value "%s" never reaches the server', async (id) => {
  // The server would say yes, so the 404 can only come from the check of path parameters, before
  // anything is sent.
  server = () => json(200)
  expect(await failure(call(client.GET('/things/{id}', { params: { path: { id } } })))).toMatchObject({ status: 404 })
  expect(requests).toEqual([])
})

// The usual deadline is shorter than the 30 seconds the server takes here, and ends the call as
// `network`; one of 35 seconds outlasts it.
test.each([
  [{}, 'network'],
  [within(35_000), 'answered'],
])('a call with %j ends as %s when the server takes half a minute', async (options, outcome) => {
  vi.useFakeTimers()
  onTestFinished(() => void vi.useRealTimers())
  const asked = deferred()
  server = () => {
    asked.resolve()
    return new Promise((resolve) => setTimeout(resolve, 30_000, json(200)))
  }
  // Without recovery, a missed deadline does not start a check of the connection.
  const ended = call(createPageClient<ApiClient<Exchanges>>(false).GET('/things', options)).then(
    () => 'answered',
    (error) => error.code,
  )
  // The server's timer exists only once the request has arrived; moving the clock earlier would
  // not reach it.
  await asked.promise
  await vi.advanceTimersByTimeAsync(30_000)
  expect(await ended).toBe(outcome)
})

describe('a 401', () => {
  beforeEach(() => session.signedIn({ id: 'a', session_id: 's' } as Account))

  // Without a proof any 401 ends the session, even `invalid_password`. With one, none does. With
  // perhaps a proof it depends on the code: a refused PIN or password leaves the session alone,
  // and `unauthorized` ends it.
  test.each([
    ['no proof', {}, 'unauthorized', false],
    ['no proof', {}, 'invalid_password', false],
    ['a proof', withProof, 'invalid_password', true],
    ['a proof', withProof, 'unauthorized', true],
    ['perhaps a proof', perhapsWithProof, 'invalid_pin', true],
    ['perhaps a proof', perhapsWithProof, 'unauthorized', false],
  ])('of a call with %s, %j, with %s: still signed in %s', async (_, options, code, signedIn) => {
    server = () => refusal(401, code)
    expect(await failure(call(client.POST('/things', { ...options, body: { name: 'x' } })))).toMatchObject({ code })
    expect(session.status).toBe(signedIn ? 'signedIn' : 'anonymous')
  })

  test('for somebody who signed in since says nothing', async () => {
    server = () => {
      // Somebody else signs in while the request is on its way. The client noted the sign-in it
      // was sent for, finds another one now, and leaves the session as it is.
      session.signedIn({ id: 'b', session_id: 't' } as Account)
      return refusal(401, 'unauthorized')
    }
    await failure(call(client.GET('/things')))
    expect(session.account?.id).toBe('b')
  })
})

describe('a page asks again who watches', () => {
  const profile = { id: 'p', name: 'P', color: '', kids: false, has_pin: false, selected: true }

  // The page starts with profile `p`, while the server's list holds the same profile changed by
  // `now`. The page learns of that difference only when it looks again.
  function watching(now: Partial<Profile>, things: Parameters<typeof answerApi>[0]) {
    session.signedIn({ id: 'a', session_id: 's' } as Account)
    profileState.set({ items: [profile], max: 5 })
    onTestFinished(profileState.follow())
    const items = [{ ...profile, ...now }]
    return answerApi({ 'GET /profiles': { items, max: 5 }, 'GET /me': { id: 'a', session_id: 's' }, ...things })
  }

  test('whose profile was removed on another device', async () => {
    watching({ id: 'q', selected: false }, { 'GET /things': refusal(409, 'profile_required') })
    await failure(call(client.GET('/things')))
    // The client does not wait for its look at the refusal, so the call fails first and the
    // profiles follow a little later.
    await expect.poll(() => profileState.needsPick).toBe(true)
  })

  test('whose profile was made a child’s on another device', async () => {
    watching({ kids: true }, { 'GET /things': refusal(403, 'kids_restricted') })
    await failure(call(client.GET('/things')))
    await expect.poll(() => profileState.kids).toBe(true)
  })

  test('that another tab has left behind, and tells the server nothing for the other one', async () => {
    const sent = watching({ id: 'q' }, { 'POST /things': { ok: true } })
    // The stored choice names `q` while this page still shows `p`, as if another tab had switched.
    localStorage.setItem('orvan.offline.profile', '"q"')
    const pressed = () => call(client.POST('/things', { body: { name: 'x' } }))
    // The first press is held back until the server has said who watches. That is now somebody
    // else, so the call fails without having been sent.
    await failure(pressed())
    await expect.poll(() => profileState.current?.id).toBe('q')
    expect(sent.map((each) => each.call)).not.toContain('POST /things')
    // By now the page itself has moved on to `q`, and the same press goes through.
    expect(await pressed()).toEqual({ ok: true })
  })

  test('but not before it saves what is no profile’s own', async () => {
    watching({ id: 'q' }, { 'POST /admin/things': { ok: true } })
    // The stored choice differs here too, but administration paths belong to no profile and skip
    // the check.
    localStorage.setItem('orvan.offline.profile', '"q"')
    expect(await call(client.POST('/admin/things', { body: { name: 'x' } }))).toEqual({ ok: true })
  })

  test('that only seems left behind, and then tells the server what was pressed', async () => {
    watching({}, { 'POST /things': { ok: true } })
    // The server still lists `p` as selected, so the check finds the same viewer and the held
    // request goes out after all.
    localStorage.setItem('orvan.offline.profile', '"of another server"')
    expect(await call(client.POST('/things', { body: { name: 'x' } }))).toEqual({ ok: true })
  })
})

test('the next viewer is chosen when a change has been answered, and the one that follows from it', async () => {
  // The first change stays unanswered until the next viewer has been asked for, so `handOver` has
  // something to wait for.
  const answer = deferred<Response>()
  const steps: string[] = []
  server = async (request) => {
    const { name } = await request.json()
    steps.push(name)
    return name === 'list' ? answer.promise : json(200)
  }
  const change = (name: string) => call(client.POST('/things', { body: { name } }))
  // This second change starts only when the first has been read, and still has to come before the
  // next viewer.
  const changed = change('list').then(() => change('title in it'))
  const chosen = handOver(async () => steps.push('next viewer'))
  answer.resolve(json(200))
  await Promise.all([changed, chosen])
  expect(steps).toEqual(['list', 'title in it', 'next viewer'])
})

describe('without an answer', () => {
  // A browser's `fetch` fails with a `TypeError` when it gets no answer, and the client takes that
  // as a lost connection.
  const lost = new TypeError('Failed to fetch')

  test('a page of something in between counts as none', async () => {
    // The status is 200, yet the page did not come from the API. This is not treated as a lost
    // connection, so the read is not repeated.
    server = () => new Response('<!doctype html>', { headers: { 'Content-Type': 'text/html' } })
    expect(await failure(call(client.GET('/things')))).toMatchObject({ status: 0, code: 'network' })
  })

  test('a server for which a proxy refuses is lost until it answers itself, with whatever status', async () => {
    vi.useFakeTimers()
    onTestFinished(() => void vi.useRealTimers())
    server = () => new Response('Bad Gateway', { status: 502 })
    // The caller gets the 502 as it came; the check whether the server is lost runs beside it.
    expect(await failure(call(client.GET('/things')))).toMatchObject({ status: 502 })
    await vi.waitFor(() => expect(connectivity.unreachable).toBe(true))
    // A refusal in the server's own form proves that it is there, although 503 is no success.
    server = () => refusal(503, 'unavailable')
    await vi.advanceTimersByTimeAsync(20_000)
    await vi.waitFor(() => expect(connectivity.online).toBe(true))
  })

  test('a read is repeated once when the network is back, a write never', async () => {
    server = () => {
      // The page goes offline before the request fails, so the read waits for the network instead
      // of failing with it.
      dispatchEvent(new Event('offline'))
      throw lost
    }
    const read = call(client.GET('/things'))
    // A write may have reached the server before the connection broke, so it fails with the
    // original error as its cause.
    expect(await failure(call(client.POST('/things', { body: { name: 'x' } })))).toMatchObject({ cause: lost })
    server = () => json(200)
    dispatchEvent(new Event('online'))
    expect(await read).toEqual({ ok: true })
    // The last GET is the repeated read; nothing follows the POST.
    expect(requests.map(({ method }) => method)).toEqual(['GET', 'POST', 'GET'])
  })
})

test('in an app without a server a read fails at once', async () => {
  vi.spyOn(connectivity, 'online', 'get').mockReturnValue(false)
  // Offline alone would make the read wait for the network. With no server to wait for, it is
  // refused at once.
  shellLink.alone = true
  onTestFinished(() => void Object.assign(shellLink, { alone: false }))
  server = () => Promise.reject(new TypeError('standalone'))
  expect(await failure(call(client.GET('/things')))).toMatchObject({ code: 'network' })
})

describe('a refused administration request', () => {
  const admin = api<ApiClient<{ '/admin/things': Exchanges['/things'] }>>()

  /** Whatever was refused for want of a proof gets one. */
  const retry = async (answer: Response, resend: () => Promise<Response>) =>
    (await answer.clone().json()).code === 'step_up_required' ? resend() : answer
  // The client asks for `stepUp` only after a 403 from an administration path, and passes `retry`
  // the answer and a function that sends the request again.
  beforeEach(() => Object.assign(features, { stepUp: async () => ({ retry }) }))

  test('goes out again after a fresh proof', async () => {
    const bodies: unknown[] = []
    server = async (request) => {
      bodies.push(await request.json())
      return bodies.length === 1 ? refusal(403, 'step_up_required') : json(200)
    }
    expect(await call(admin.POST('/admin/things', { body: { name: 'x' } }))).toEqual({ ok: true })
    // Sending uses up a request's body, so the client copies the request beforehand; the second
    // one carries the same body.
    expect(bodies).toEqual([{ name: 'x' }, { name: 'x' }])
  })

  test('stays refused for any other reason, and its body is still there to read', async () => {
    // `retry` read a clone of this answer. Had it read the answer itself, the code `forbidden`
    // would be lost to the error.
    server = () => refusal(403, 'forbidden')
    expect(await failure(call(admin.GET('/admin/things')))).toMatchObject({ status: 403, code: 'forbidden' })
    expect(requests).toHaveLength(1)
  })
})

test('a client for visitors keeps the session out of it', async () => {
  session.signedIn({ id: 'a', session_id: 's' } as Account)
  // Ending the session on a 401 is added by `createPageClient`. This client is made one level
  // below, so its refusal leaves the signed-in account alone.
  const guest = createApiClient<ApiClient<Exchanges>>({
    baseUrl: 'http://media.test/',
    client: 'web/1',
    fetch: async () => refusal(401, 'unauthorized'),
  })
  expect(await failure(call(guest.GET('/things')))).toMatchObject({ status: 401 })
  expect(session.status).toBe('signedIn')
})
