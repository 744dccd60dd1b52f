import { describe, expect, test, vi } from 'vitest'
import { bearerFetch, bearerWebSocket } from './bearer.ts'
import { httpsRoot } from './https-root.ts'

const ROOT = 'https://media.example'
const ME = `${ROOT}/api/v1/me`

test.for([
  [' media.example:8443 ', 'https://media.example:8443'],
  ['HTTPS://anna:secret@media.example/orvan//?a=1#b', 'https://media.example/orvan'],
  ['HTTP://media.example', 'http'],
  ['ftp://media.example', undefined],
  ['  ', undefined],
] as const)('the typed address "%s" means %s', ([typed, root]) => {
  expect(httpsRoot(typed)).toBe(root)
})

/** A shell that issues t1, t2 and so on, and a server that takes what `accepts` says. */
function signed(accepts: (token: string | undefined) => boolean = () => true, body: object = {}) {
  let issued = 0
  const session = {
    credentials: vi.fn(async () => ({ token: `t${++issued}`, image_grant: `g${issued}` })),
    signIn: vi.fn(async () => {}),
  }
  const sent: (string | undefined)[] = []
  const bearer = bearerFetch(session, ROOT, async (_, init) => {
    const token = new Headers(init?.headers).get('Authorization')?.replace('Bearer ', '')
    sent.push(token)
    return Response.json(body, { status: accepts(token) ? 200 : 401 })
  })
  return { session, sent, ...bearer }
}

describe('requests', () => {
  test('carry the token to the API and nowhere else', async () => {
    const { fetch, sent, session } = signed()
    for (const address of [ME, new Request(ME), `${ROOT}/api/v1`, `${ROOT}.other.net/api/v1/me`]) await fetch(address)
    expect(sent).toEqual(['t1', 't1', undefined, undefined])
    expect(session.credentials).toHaveBeenCalledOnce()
  })

  test('that are refused together share one renewal, and are repeated once', async () => {
    const { fetch, sent, session, token, imageGrant } = signed(() => false)
    const answers = await Promise.all([fetch(ME), fetch(ME)])
    expect(answers.map(({ status }) => status)).toEqual([401, 401])
    expect(sent).toEqual(['t1', 't1', 't2', 't2'])
    expect(session.credentials).toHaveBeenLastCalledWith(true, 't1')
    expect([token(), imageGrant()]).toEqual(['t2', 'g2'])
  })

  test('ask the shell again after it could not answer', async () => {
    const { fetch, sent, session } = signed()
    session.credentials.mockRejectedValueOnce(new Error('no network'))
    await fetch(ME)
    await fetch(ME)
    expect(sent).toEqual([undefined, 't1'])
  })

  test('fail when the shell cannot renew their token now, which does not end the sign-in', async () => {
    const { fetch, session } = signed(() => false)
    await fetch(ME)
    session.credentials.mockRejectedValue(new Error('no network'))
    await expect(fetch(ME)).rejects.toThrow('no network')
    await expect(fetch(ME)).rejects.toThrow('no network')
  })

  test('take the tokens of an approved code only once the shell has them', async () => {
    const poll = `${ROOT}/api/v1/auth/device/poll`
    const approved = { status: 'approved', sign_in: { tokens: { access_token: 'new', image_grant: 'grant' } } }
    const { fetch, sent, session, token } = signed(undefined, approved)
    session.signIn.mockRejectedValueOnce(new Error('locked'))
    await expect(fetch(poll)).rejects.toThrow('locked')
    expect(token()).toBe('t1')
    expect(await (await fetch(poll)).json()).toEqual(approved)
    await fetch(ME)
    expect(sent).toEqual(['t1', 't1', 'new'])
  })
})

test.for([
  ['wss://media.example/api/v1/ws', 'abc', ['orvan.v1', 'orvan.bearer.abc']],
  ['wss://media.example/api/v1/ws', undefined, ['orvan.v1']],
  ['wss://media.example.other.net/api/v1/ws', 'abc', ['orvan.v1']],
] as const)('a socket to %s with the token %s offers %j', ([address, token, protocols]) => {
  const Plain = vi.fn(class {})
  const Socket = bearerWebSocket(ROOT, () => token, Plain as unknown as typeof WebSocket)
  expect(new Socket(address, 'orvan.v1')).toBeInstanceOf(Socket)
  expect(Plain).toHaveBeenCalledWith(address, protocols)
})
