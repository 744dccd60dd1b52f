import { FRESH_MARK } from '#core/app/fresh-mark.ts'
import { type Rearm, withDeadline } from '#core/plain/deadline.ts'
import { isForeignTo } from '#core/plain/foreign-answer.ts'
import { API, CLIENT } from '../client.ts'
import { alerts } from './alerts.ts'

export const META = '/meta'
const ME = '/me'

const HEAD_MS = 10_000
const META_MS = 5000
const CHUNK_MS = 5000

const ignore = () => {}

/** Reads a copy, so that the answer itself has arrived and is still unread. */
async function receive(answer: Response, signal: AbortSignal, rearm: Rearm): Promise<void> {
  const copy = answer.clone()
  if (!copy.body) {
    // An engine without streams shows no single chunks.
    rearm(HEAD_MS)
    await copy.text()
    return
  }
  const reader = copy.body.getReader()
  const cancel = () => Promise.all([reader.cancel(), answer.body?.cancel()]).catch(ignore)
  if (signal.aborted) return void cancel()
  signal.addEventListener('abort', cancel)
  do rearm(CHUNK_MS)
  while (!(await reader.read()).done)
}

/** An answer that has arrived whole: a body that stalls fails here instead of holding up a screen. */
const fetchWithin = (fetcher: (signal: AbortSignal) => Promise<Response>, ms: number): Promise<Response> =>
  withDeadline(async (signal, rearm) => {
    const answer = await fetcher(signal)
    await receive(answer, signal, rearm)
    return answer
  }, ms)

/** Loads the page again, which then asks for a code. An app that is signing out does that itself. */
export function showSignIn(): void {
  if (!window.OrvanNative?.isLeaving()) location.reload()
}

/** Decided by the question that the page begins with, so that it cannot load itself again and again. */
const hasSignInEnded = (root: string): Promise<boolean> =>
  apiRequest(root, ME).then(
    ({ status }) => status === 401,
    () => false,
  )

/** Every answer of the server resolves, whatever its status; silence and answers of others reject. */
export async function apiRequest(root: string, path: string, method = 'GET', body?: unknown): Promise<Response> {
  const isMeta = path === META
  const pastCache = isMeta && !('cache' in Request.prototype) ? `?${FRESH_MARK}=${Date.now()}` : ''
  const options: RequestInit = {
    method,
    credentials: 'same-origin',
    redirect: 'manual',
    cache: isMeta ? 'no-store' : 'default',
    headers: { 'X-Orvan-Client': CLIENT, 'Content-Type': 'application/json' },
    body: JSON.stringify(body),
  }
  try {
    const answer = await fetchWithin(
      (signal) => fetch(root + API + path + pastCache, { ...options, signal }),
      isMeta ? META_MS : HEAD_MS,
    )
    if (isForeignTo(root, answer)) throw new SyntaxError('Unexpected API response')
    if (answer.status === 426 && !alerts.outdated) {
      alerts.outdated = true
      alerts.showUpdateToast()
    }
    // Calls that belong to a sign-in are refused for reasons of their own.
    if (answer.status === 401 && path !== ME && !path.startsWith('/auth/') && (await hasSignInEnded(root))) {
      showSignIn()
      // Nobody should read of a failure while the page is on its way.
      return new Promise(() => {})
    }
    return answer
  } catch (error) {
    if (!isMeta) void alerts.confirmLoss()
    throw error
  }
}
