import { DEFAULT_DEADLINE_MS, withDeadline } from '../plain/deadline.ts'
import { isForeignTo } from '../plain/foreign-answer.ts'
import { shellLink } from '../platform/native-shell.ts'
import { FRESH_MARK } from './fresh-mark.ts'

export const API_PREFIX = '/api/v1'

/** The client identity of every request: `web/<version>+<build>`. */
export const CLIENT: string = __CLIENT__
export const BUILD: string = CLIENT.split('+')[1] ?? ''

// Read once: without a base element the page's own address would move it with every navigation.
const root = new URL('.', typeof document === 'undefined' ? 'http://localhost/' : document.baseURI)

/** Where the application lives on its origin, with a trailing slash. */
export const basePath = (): string => root.pathname

/** The script of the background worker, which serves caching, updates and push alike. */
export const workerAddress = (): string => `${basePath()}sw.js`

const ownServer = (root.origin + root.pathname).replace(/\/+$/, '')

/** The absolute address of the server, without a trailing slash. */
export const serverBase = (): string => shellLink.root ?? ownServer

type Probes = Record<string, Promise<Response> | undefined>

const pending = new Map<string, Promise<Response>>()

/** Hands on the requests that the boot loader has already sent; each answers one read. */
export function seedProbes(paths: string[], probes?: Probes): void {
  for (const path of paths) {
    const probe = probes?.[path]
    if (probe) pending.set(path, probe)
  }
}

/** Forgets unread probes: they were sent for whoever was signed in before. */
export function dropProbes(...paths: string[]): void {
  for (const path of paths) pending.delete(path)
}

/** A plain read without the API client's gate, retries or error mapping. */
export function probeFetch(path: string): Promise<Response> {
  const probe = pending.get(path)
  pending.delete(path)
  return withDeadline(
    (signal) =>
      probe ??
      fetch(serverBase() + API_PREFIX + path, {
        headers: { 'X-Orvan-Client': CLIENT },
        redirect: 'manual',
        signal,
      }),
    DEFAULT_DEADLINE_MS,
  )
}

export const isForeignResponse = (response: Response): boolean => isForeignTo(serverBase(), response)

/** What callers see when the server was declared lost or something else answered for it. */
export const unreachableError = () => new TypeError('the server cannot be reached')

/** An address made unique for an attempt, so that the browser fetches it again. */
export function cacheBust(address: string, attempt: number): string {
  const url = new URL(address, root)
  url.searchParams.set(FRESH_MARK, String(attempt))
  return url.href
}
