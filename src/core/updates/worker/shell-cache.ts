import { FRESH_MARK } from '../../app/fresh-mark.ts'
import { withDeadline } from '../../plain/deadline.ts'

const NAVIGATION_MS = 5000
const LITE_MS = 3000
const CACHES = 'orvan-shell-'

/** Below the scope, but the server's own: its interface, media and the pages of public links. */
const SERVER_PATHS = /^(api|m|p)\//

export interface Build {
  version: string
  /** The files to keep, relative to the scope. */
  files: string[]
}

type KeepAlive = (work: Promise<unknown>) => void

/** A login page in the way of a script or picture is no copy of it. */
const isUsable = (answer: Response) => answer.ok && !answer.headers.get('Content-Type')?.includes('text/html')

/** Precache: keeps the application's files of one build, so that it starts without its server. */
export function createShellCache(scope: string, { version, files }: Build) {
  const name = CACHES + version
  const lite = `${scope}lite/`
  const kept = new Set(files.map((file) => new URL(file, scope).href))
  const stored = (address: string) => caches.match(address, { cacheName: name })

  async function navigate(request: Request): Promise<Response> {
    let answer: Response | undefined
    try {
      answer = await withDeadline((signal) => fetch(request, { signal }), NAVIGATION_MS)
      if (answer.status < 500) return answer
    } catch {
      // No network, or none that is quick enough.
    }
    return (await stored(scope)) ?? answer ?? Response.error()
  }

  /** The network's answer, which also renews the copy; the copy stands in for a failure. */
  function renew(request: Request, address: string, keepAlive: KeepAlive): Promise<Response> {
    let storing: Promise<void> | undefined
    const outcome = fetch(request).then(
      async (answer) => {
        if (!isUsable(answer)) return (await stored(address)) ?? answer
        const copy = answer.clone()
        storing = caches.open(name).then((cache) => cache.put(address, copy))
        return answer
      },
      async () => (await stored(address)) ?? Response.error(),
    )
    keepAlive(outcome.then(() => storing).catch(() => {}))
    return outcome
  }

  async function race(outcome: Promise<Response>, address: string): Promise<Response> {
    const late = new Promise<undefined>((resolve) => setTimeout(resolve, LITE_MS))
    return (await Promise.race([outcome, late])) ?? (await Promise.race([outcome, stored(address)])) ?? outcome
  }

  return {
    async install(): Promise<void> {
      const cache = await caches.open(name)
      const page = await fetch(scope, { cache: 'reload' })
      if (!page.ok) throw new Error(`page: HTTP ${page.status}`)
      // A plain copy: browsers refuse a redirected answer for a navigation.
      await cache.put(scope, new Response(page.body, page))
      // The names of the lite files stay the same from build to build, so the browser's own copies may be old.
      await cache.addAll(
        [...kept].map((file) => (file.startsWith(lite) ? new Request(file, { cache: 'reload' }) : file)),
      )
    },

    async dropOlder(): Promise<void> {
      const older = (await caches.keys()).filter((key) => key.startsWith(CACHES) && key !== name)
      await Promise.all(older.map((key) => caches.delete(key)))
    },

    /** Nothing for requests that are none of the worker's business. */
    respond(request: Request, keepAlive: KeepAlive): Promise<Response> | undefined {
      if (request.method !== 'GET' || !request.url.startsWith(scope)) return
      if (request.mode === 'navigate') {
        return SERVER_PATHS.test(request.url.slice(scope.length)) ? undefined : navigate(request)
      }
      const { origin, pathname, searchParams } = new URL(request.url)
      const address = origin + pathname
      if (!kept.has(address)) return
      if (searchParams.has(FRESH_MARK)) return renew(request, address, keepAlive)
      if (address.startsWith(lite)) return race(renew(request, address, keepAlive), address)
      return stored(address).then((copy) => copy ?? fetch(request))
    },
  }
}
