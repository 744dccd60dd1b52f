/*
 * Drives the API with requests and compares statuses and bodies. The first test builds a small API
 * with handlers of its own, to see each refusal at the stage where it arises. The second signs in
 * two people through `openHousehold` and moves the household's clock to let a proof grow old.
 */
import { expect, test } from 'vitest'
import { invalid } from './handlers.ts'
import { createHousehold } from './household.ts'
import { createApi } from './router.ts'
import { openHousehold } from './testing.ts'

test('refusals carry the envelope with the id of the request', async () => {
  const household = createHousehold()
  const handlers = {
    '/open': {
      get: () => ({ fine: true }),
      post: () => {
        throw invalid({ '/name': { code: 'too_short', params: { min: 2 } } })
      },
    },
    '/closed': { get: () => ({ secret: true }) },
  }
  // Only `/open` is listed as open, so `/closed` needs a session that no request here has.
  const api = createApi({ handlers, open: new Set(['/open']), household, base: '' })
  const ask = async (path: string, init: RequestInit = {}) => {
    // The fixed id lets whole envelopes be compared.
    const answer = await api.request(path, { ...init, headers: { 'X-Request-Id': 'r1', ...init.headers } })
    return [answer.status, answer.body ? await answer.json() : undefined]
  }
  const refusal = (code: string) => ({ code, message_key: `error.${code}`, request_id: 'r1' })
  expect(await ask('/closed')).toEqual([401, refusal('unauthorized')])
  expect(await ask('/nowhere')).toEqual([404, refusal('not_found')])
  expect(await ask('/open', { method: 'DELETE' })).toEqual([405, refusal('method_not_allowed')])
  const field = { field: '/name', code: 'too_short', params: { min: 2 }, message_key: 'error.field.too_short' }
  // A POST without a body counts as an empty object and reaches the handler, whose own refusal
  // comes back as 422.
  expect(await ask('/open', { method: 'POST' })).toEqual([
    422,
    { ...refusal('validation_failed'), params: { count: 1 }, fields: [field] },
  ])
  // Broken JSON is refused before the handler could throw its 422.
  expect(await ask('/open', { method: 'POST', body: '{' })).toEqual([400, refusal('invalid_request')])
  // A native shell's page has an origin of its own as well, but sends no cookies.
  const foreign = { 'Sec-Fetch-Site': 'cross-site' }
  // 422 shows that the handler was reached.
  expect((await ask('/open', { method: 'POST', headers: foreign }))[0]).toBe(422)
  const forged = await ask('/open', { method: 'POST', headers: { ...foreign, Cookie: 'a=b' } })
  expect(forged).toEqual([403, refusal('csrf_rejected')])
  const etag = (await api.request('/open')).headers.get('ETag') ?? ''
  // The tag of the first answer, sent back unchanged, gives a 304 without a body.
  expect(await ask('/open', { headers: { 'If-None-Match': etag } })).toEqual([304, undefined])
})

test('administration is for administrators who proved themselves within half an hour', async () => {
  const { household, anna, daniel } = await openHousehold({ '/admin/users': { get: () => ({ items: [] }) } })
  const [admin, member] = [await anna(), await daniel()]
  // The role is checked before the age of the proof, so a member gets `forbidden`.
  expect((await member('GET', '/admin/users')).body.code).toBe('forbidden')
  expect((await admin('GET', '/admin/users')).status).toBe(200)
  // Just past the 1800 seconds of half an hour.
  household.advance(1801)
  const refused = await admin('GET', '/admin/users')
  expect(refused).toMatchObject({
    status: 403,
    body: { code: 'step_up_required', params: { proofs: ['code', 'password'] } },
  })
  expect((await admin('POST', '/me/step-up', { password: 'no' })).status).toBe(401)
  // The right password renews the proof, and the same request passes again.
  await admin('POST', '/me/step-up', { password: 'harbour lights' })
  expect((await admin('GET', '/admin/users')).status).toBe(200)
})
