import createClient, { type Client, type Middleware } from 'openapi-fetch'
import { begin } from '../app/begun.ts'
import { connectivity } from '../app/connectivity.svelte.ts'
import { serverMeta } from '../app/meta.svelte.ts'
import { API_PREFIX, CLIENT, isForeignResponse, serverBase, unreachableError } from '../app/server.ts'
import { session } from '../app/session.svelte.ts'
import { lookAgain } from '../app/tabs.ts'
import { viewer } from '../app/viewer.svelte.ts'
import { DeadlineError, withDeadline } from '../plain/deadline.ts'
import { isProxyRefusal } from '../plain/foreign-answer.ts'
import { randomHex } from '../plain/random-id.ts'
import { shellLink } from '../platform/native-shell.ts'
import { features } from '../shell/features.ts'
import { ApiError, type ApiErrorBody, networkError } from './errors.ts'
import type { PathsOf } from './exchanges.ts'
import { untilBack } from './held-up.ts'
import { keepTraits, traitsOf } from './traits.ts'

export { CLIENT } from '../app/server.ts'
export { ApiError, type FieldError, hasCode, type Message } from './errors.ts'

/** The typed client of a feature's exchanges. */
export type ApiClient<Exchanges> = Client<PathsOf<Exchanges>>

export type PageFetch = (request: Request) => Promise<Response>

const asked = new WeakMap<Response, Request>()

/** Those that may have reached the server and changed something there. */
const changes = new WeakSet<Request>()

/** Path parameters come from addresses, and "." and ".." would survive encoding and change the path. */
function checkPathParameters(values: Record<string, unknown> | undefined): void {
  for (const value of Object.values(values ?? {})) {
    if (value === '.' || value === '..') {
      throw new ApiError({ status: 404, code: 'not_found', messageKey: 'error.not_found' })
    }
  }
}

export interface ClientOptions {
  baseUrl: string
  client: string
  fetch: PageFetch
  requestId?: () => string
}

export function createApiClient<C>({ baseUrl, client, fetch, requestId = randomHex }: ClientOptions): C {
  const typed = createClient<Record<string, never>>({ baseUrl: baseUrl.replace(/\/+$/, '') + API_PREFIX, fetch })
  const conventions: Middleware = {
    onRequest({ request, params }) {
      checkPathParameters(params.path)
      request.headers.set('X-Orvan-Client', client)
      if (!request.headers.has('X-Request-Id')) request.headers.set('X-Request-Id', requestId())
      if (request.method !== 'GET' && !connectivity.offline) changes.add(request)
    },
    onResponse({ request, response }) {
      asked.set(response, request)
    },
    onError: ({ request, error }) =>
      error instanceof ApiError
        ? error
        : networkError(error, request.headers.get('X-Request-Id') ?? undefined, isChange(request)),
  }
  typed.use(conventions)
  return typed as C
}

/** Whoever signs in learns from the answer alone whether they are. */
const isChange = (request: Request) => changes.has(request) && !traitsOf(request).signsIn

export const isEnvelope = (body: unknown): body is ApiErrorBody => {
  const envelope = body as Partial<ApiErrorBody> | null | undefined
  return [envelope?.code, envelope?.message_key, envelope?.request_id].every((member) => typeof member === 'string')
}

export function toApiError(response: Response, body: unknown): ApiError {
  const { status } = response
  const request = asked.get(response)
  const lost = request && !isChange(request) ? false : undefined
  if (isEnvelope(body)) {
    const { code, message_key: messageKey, params, fields, request_id: requestId } = body
    return new ApiError({ status, code, messageKey, params, fields, requestId, lost })
  }
  return new ApiError({
    status,
    code: 'unexpected_response',
    messageKey: 'error.unexpected_response',
    params: { status },
    requestId: response.headers.get('X-Request-Id') ?? request?.headers.get('X-Request-Id') ?? undefined,
    lost,
  })
}

interface Answer<T> {
  data?: T
  error?: unknown
  response: Response
}

async function arrived<T>(pending: Promise<Answer<T>>): Promise<Answer<T>> {
  try {
    return await pending
  } catch (error) {
    throw error instanceof ApiError ? error : networkError(error)
  }
}

/** The data of an ok answer; everything else is thrown as an `ApiError`. */
export async function call<T>(pending: Promise<Answer<T>>): Promise<T> {
  const { data, error, response } = await arrived(pending)
  if (response.ok) return data as T
  throw toApiError(response, error)
}

/** Removes something: what is gone already, by another tab perhaps, counts as removed. */
export async function callToRemove(pending: Promise<Answer<unknown>>): Promise<void> {
  await call(pending).catch((error) => {
    if (!(error instanceof ApiError && error.status === 404)) throw error
  })
}

export type Conditional<T> =
  { notModified: true; etag: string | undefined } | { notModified: false; data: T; etag: string | undefined }

/** For requests with `If-None-Match`: a 304 is an answer, not a failure. */
export async function callConditional<T>(pending: Promise<Answer<T>>): Promise<Conditional<T>> {
  const { data, error, response } = await arrived(pending)
  const etag = response.headers.get('ETag') ?? undefined
  if (response.status === 304) return { notModified: true, etag }
  if (response.ok) return { notModified: false, data: data as T, etag }
  throw toApiError(response, error)
}

export const refusedProofs = ['invalid_pin', 'invalid_password', 'invalid_credentials']

/** The code of a refusal, read from a copy of the answer. */
export const codeOf = async (answer: Response): Promise<unknown> => {
  const body = await answer
    .clone()
    .json()
    .catch(() => undefined)
  return body?.code
}

async function endsSession(request: Request, answer: Response): Promise<boolean> {
  const { proof } = traitsOf(request)
  if (answer.status !== 401 || proof === 'always') return false
  return !proof || !refusedProofs.includes(String(await codeOf(answer)))
}

function waitForRecovery(signal: AbortSignal): Promise<void> {
  return new Promise((resolve, reject) => {
    if (signal.aborted) return reject(signal.reason)
    // An app without a server has none to wait for.
    if (connectivity.unreachable || shellLink.alone) return reject(unreachableError())
    if (connectivity.online) return resolve()
    const stop: (() => void)[] = []
    const settle = (then: () => void) => () => {
      for (const remove of stop) remove()
      then()
    }
    const onAbort = settle(() => reject(signal.reason))
    signal.addEventListener('abort', onAbort)
    stop.push(
      connectivity.onRecovery(settle(resolve)),
      connectivity.onUnreachable(settle(() => reject(unreachableError()))),
      () => signal.removeEventListener('abort', onAbort),
    )
  })
}

/** The page's fetch: a deadline, a check of the server when no answer came, and one repeat of a lost read. */
export async function fetchPage(request: Request, recover = true): Promise<Response> {
  const epoch = connectivity.recovered
  const ownServer = request.url.startsWith(`${serverBase()}/`)
  const watched = recover && ownServer && !request.keepalive

  const attempt = async (copy: Request): Promise<Response> => {
    let answer: Response
    try {
      answer = await withDeadline(
        (signal) => fetch(copy, { redirect: 'manual', signal }),
        traitsOf(request).timeoutMs,
        request.signal,
      )
    } catch (error) {
      if (watched && !request.signal.aborted && error instanceof DeadlineError) void connectivity.confirmLoss(epoch)
      throw error
    }
    if (ownServer && isForeignResponse(answer)) {
      if (watched) void connectivity.confirmLoss(epoch)
      throw new ForeignAnswer(unreachableError())
    }
    if (watched && isProxyRefusal(answer)) void connectivity.confirmLoss(epoch)
    return answer
  }

  const repeatable = watched && request.method === 'GET' && !traitsOf(request).atOnce
  try {
    return await attempt(repeatable ? request.clone() : request)
  } catch (error) {
    const lost = error instanceof TypeError && !(error instanceof ForeignAnswer)
    if (request.signal.aborted || !watched || !lost) throw error
    await connectivity.confirmLoss(epoch)
    if (!repeatable || (connectivity.online && connectivity.recovered === epoch)) throw error
    await untilBack(waitForRecovery(request.signal))
    return attempt(request)
  }
}

/** Something else answered for the server; asking again would not help. */
class ForeignAnswer extends TypeError {
  constructor(cause: Error) {
    super(cause.message, { cause })
  }
}

/** The requests of the page's clients that are on their way. */
export const inFlight: { n: number; idle?: () => void } = { n: 0 }

const isUpload = (request: Request) => /gzip|octet/.test(request.headers.get('Content-Type') ?? '')

/** Another device has removed the profile that watches here, or made it a child's. */
const isNews = (code: string) =>
  code === 'profile_required' ? viewer.known === 'profile' : viewer.isGrownUp && /^kids_(restricted|cannot_)/.test(code)

/** What is no profile's own, and what plays, which looks after itself. */
const FOR_ANYONE = /\/api\/v1\/(auth|profiles|playback|admin|me\/device|me\/push)\b/

/** Another tab seems to have chosen somebody else, and the server would take it for theirs. */
const isMisnamed = ({ method, url }: Request) => viewer.isLeftBehind && method !== 'GET' && !FOR_ANYONE.test(url)

/** Has the server say whose page this is by now. Another server at the same address may have noted its own profile. */
async function checkName({ signal }: Request): Promise<void> {
  const isStillThem = viewer.asking()
  lookAgain()
  await withDeadline(() => viewer.whenSure(), undefined, signal)
  if (!isStillThem()) throw new Error('another profile was chosen in another tab')
}

type Send = (path: string, options?: { signal?: AbortSignal; keepalive?: boolean }) => Promise<unknown>

/** The next viewer is chosen when an answer is read, and not just there: what follows from it is this one's, too. */
function inOneName(client: Client<Record<string, never>>): void {
  const methods = client as unknown as Record<'POST' | 'PUT' | 'PATCH' | 'DELETE', Send>
  for (const method of ['POST', 'PUT', 'PATCH', 'DELETE'] as const) {
    const send = methods[method]
    methods[method] = (path, options) =>
      options?.keepalive || FOR_ANYONE.test(API_PREFIX + path)
        ? send(path, options)
        : begin((signal) => send(path, { signal, ...options }))
  }
}

/** Looks for the refusals that concern the whole application, in copies of the answer. */
async function checkRefusal(answer: Response): Promise<void> {
  if (answer.status === 503) serverMeta.seen?.(answer.clone())
  if ((answer.status === 409 || answer.status === 403) && isNews(String(await codeOf(answer)))) lookAgain()
  if (answer.status === 426 && (await codeOf(answer)) === 'client_outdated')
    (await import('../updates/prompt.ts')).outdated()
}

export function createPageClient<C>(recover = true): C {
  /** The sign-in that each was sent for: a late refusal says nothing about the next one. */
  const sent = new WeakMap<Request, string | undefined>()
  const client = createApiClient<Client<Record<string, never>>>({
    baseUrl: serverBase(),
    client: CLIENT,
    async fetch(request) {
      sent.set(request, viewer.signIn)
      inFlight.n++
      try {
        if (isMisnamed(request)) await checkName(request)
        const guarded = recover && /\/api\/v1\/(admin|setup)\//.test(request.url) && !isUpload(request)
        const copy = guarded ? keepTraits(request.clone(), request) : undefined
        const answer = await fetchPage(request, recover)
        if (!copy || answer.status !== 403) return answer
        const { retry } = await features.stepUp()
        return await retry(answer, () => fetchPage(copy, recover))
      } finally {
        if (--inFlight.n === 0) inFlight.idle?.()
      }
    },
  })
  client.use({
    async onResponse({ request, response }) {
      if ((await endsSession(request, response)) && sent.get(request) === viewer.signIn) session.expired()
      checkRefusal(response).catch((error) => console.error('refusal', error))
    },
  })
  inOneName(client)
  return client as C
}

let shared: unknown

/** The page's shared client, typed for whichever family asks for it. */
export function api<C>(): C {
  shared ??= createPageClient()
  return shared as C
}
