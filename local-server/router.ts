/*
 * Builds the HTTP side of the API from a table of paths and handlers. A request passes the check
 * for forgery, has its body read, becomes a `Call`, is checked for access and then reaches its
 * handler. What the handler returns is sent as tagged JSON, or passed on if it is a `Response`
 * already. Refusals are thrown at any of these stages and end in one error handler, which writes
 * the envelope.
 */
import { createHash } from 'node:crypto'
import { type Context, Hono } from 'hono'
import type { Method } from '#core/api/exchanges.ts'
import { proofsOf } from './accounts/proofs.ts'
import { ADMIN_FRESH_MS } from './accounts/sessions.ts'
import type { Session } from './accounts/state.ts'
import { type AnyHandlers, type Call, type Query, Refusal, refuse } from './handlers.ts'
import type { Household } from './household.ts'
import { rootOf, sessionOf } from './visitor.ts'

const queryOf = (query: URLSearchParams): Query<string> => ({
  text: (name) => query.get(name) ?? undefined,
  number(name) {
    // `Number` would make 0 of an absent or empty value; `||` turns both into NaN, and so into
    // undefined.
    const value = Number(query.get(name) || Number.NaN)
    return Number.isFinite(value) ? value : undefined
  },
  list: (name) => query.getAll(name),
})

async function bodyOf(request: Request): Promise<unknown> {
  if (/^(GET|HEAD|DELETE)$/.test(request.method)) return
  const type = request.headers.get('Content-Type') ?? ''
  // Text without a type or sent as `text/plain` is still read as JSON; other types reach the
  // handler as a blob.
  if (type && !/json|^text\/plain/.test(type)) return request.blob()
  const text = await request.text()
  // An empty body becomes an empty object, so that handlers can look for fields in it.
  if (!text) return {}
  try {
    const body: unknown = JSON.parse(text)
    // Objects and arrays pass. A bare `5` or `null` is valid JSON but falls through to the same
    // refusal as broken text.
    if (typeof body === 'object' && body !== null) return body
  } catch {}
  throw refuse(400, 'invalid_request')
}

/** The error envelope. */
export function refusalResponse({ status, code, params, fields }: Refusal, requestId: string): Response {
  // The wait also goes into the `Retry-After` header, rounded up to whole seconds: 1.2 becomes 2.
  const wait = params?.retry_after_s
  const body = {
    code,
    message_key: `error.${code}`,
    request_id: requestId,
    ...(params && { params }),
    ...(fields && {
      fields: Object.entries(fields).map(([field, why]) => {
        // A plain string is short for a code without params.
        const refusal = typeof why === 'string' ? { code: why } : why
        return { field, ...refusal, message_key: `error.field.${refusal.code}` }
      }),
    }),
  }
  return Response.json(body, {
    status,
    headers: typeof wait === 'number' ? { 'Retry-After': `${Math.ceil(wait)}` } : {},
  })
}

/** JSON with a tag, so that whoever has it already gets a 304. */
function answerJson(answer: unknown, request: Request, headers: Headers): Response {
  if (answer === undefined) return new Response(null, { status: 204, headers })
  const text = JSON.stringify(answer)
  headers.set('Content-Type', 'application/json')
  if (request.method !== 'GET') return new Response(text, { headers })
  // The tag is a hash of the text, so equal answers have equal tags. The handler has run by then:
  // a 304 saves the sending, not the work.
  const etag = `"${createHash('sha1').update(text).digest('base64url')}"`
  headers.set('ETag', etag)
  const known = request.headers.get('If-None-Match') === etag
  return new Response(known ? null : text, { status: known ? 304 : 200, headers })
}

/** Browsers say which site a request comes from: a cookie must not work for a foreign one. */
const isForged = ({ method, headers }: Request): boolean =>
  method !== 'GET' && headers.has('Cookie') && headers.get('Sec-Fetch-Site') === 'cross-site'

/** Refuses all but an administrator with a recent proof. */
export function insistOnAdmin({ account, proven_at }: Session, { now, mail }: Household): void {
  // Comes first, so that members are not asked for a proof that would not help them.
  if (account.role !== 'admin') throw refuse(403, 'forbidden')
  if (now() - proven_at > ADMIN_FRESH_MS) {
    throw refuse(403, 'step_up_required', { params: { proofs: proofsOf(account, mail) } })
  }
}

export interface ApiOptions {
  handlers: AnyHandlers
  /** Paths that answer without a sign-in. */
  open: ReadonlySet<string>
  household: Household
  /** The server's base path, without a trailing slash. */
  base: string
}

/** Everything below `/api/v1`, as a function from request to answer. */
export function createApi({ handlers, open, household, base }: ApiOptions): Hono {
  const api = new Hono()

  function callOf(context: Context, body: unknown): Call<never> {
    const request = context.req.raw
    const root = rootOf(request, base)
    const visitor = sessionOf(request, root, household)
    const call = {
      path: context.req.param(),
      query: queryOf(new URL(request.url).searchParams),
      body,
      headers: request.headers,
      visitor,
      // A getter, so that open paths can be called without a sign-in: the 401 comes only when
      // something reads `session`.
      get session() {
        if (!visitor) throw refuse(401, 'unauthorized')
        return visitor
      },
      root,
      ip: context.env?.incoming?.socket.remoteAddress?.replace(/^::ffff:/, '') ?? '127.0.0.1',
      reply: new Headers({ 'Cache-Control': 'no-store' }),
    }
    return call as unknown as Call<never>
  }

  // Taking `session` out of the call runs its getter, and that is what refuses visitors on every
  // path that is not open, not just below `/admin/`.
  function checkAccess(path: string, { session }: Call<never>): void {
    if (path.startsWith('/admin/')) insistOnAdmin(session, household)
  }

  api.use(async (context, next) => {
    // The id is set after the rest has run, so that it goes on the finished answer.
    await next()
    context.header('X-Request-Id', context.req.header('X-Request-Id') ?? '')
  })
  api.onError((error, context) => {
    // Refusals are expected and not logged. Other errors go to the log, and the caller learns only
    // `internal`.
    if (!(error instanceof Refusal)) console.error(context.req.method, context.req.path, error)
    const refusal = error instanceof Refusal ? error : refuse(500, 'internal')
    return refusalResponse(refusal, context.req.header('X-Request-Id') ?? '')
  })

  // Fixed paths before those with parameters: "/profiles/leave-kids" is no profile.
  const paths = Object.keys(handlers).sort((a, b) => (a.replaceAll('{', '~') < b.replaceAll('{', '~') ? -1 : 1))
  // Hono tries routes in the order they were added, and `~` sorts after letters, digits and
  // hyphens.
  for (const path of paths) {
    // `/users/{id}` becomes `/users/:id`.
    const route = path.replace(/\{(\w+)\}/g, ':$1')
    for (const [method, handler] of Object.entries(handlers[path] ?? {}) as [
      Method,
      (call: Call<never>) => unknown,
    ][]) {
      api.on(method.toUpperCase(), route, async (context) => {
        if (isForged(context.req.raw)) throw refuse(403, 'csrf_rejected')
        // The body is read before access is checked, so a broken one gives 400 even without a
        // sign-in.
        const call = callOf(context, await bodyOf(context.req.raw))
        if (!open.has(path)) checkAccess(path, call)
        const answer = await handler(call)
        if (!(answer instanceof Response)) return answerJson(answer, context.req.raw, call.reply)
        // The handler's own headers win over those in `reply`. The names are collected before the
        // loop, so that several `Set-Cookie` values in `reply` are all added.
        const own = new Set([...answer.headers.keys()])
        for (const [name, value] of call.reply) if (!own.has(name)) answer.headers.append(name, value)
        return answer
      })
    }
    // Has to follow the path's handlers: it catches the methods that none of them took.
    api.all(route, () => {
      throw refuse(405, 'method_not_allowed')
    })
  }
  // Stays last, or it would answer for the paths above.
  api.all('*', () => {
    throw refuse(404, 'not_found')
  })
  return api
}
