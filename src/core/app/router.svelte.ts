import { Listeners } from '../plain/listeners.ts'
import { randomHex } from '../plain/random-id.ts'
import { matchRoute, type Route, type RouteMatch, routeById } from './routes.ts'
import { basePath } from './server.ts'

export type { Route, RouteMatch } from './routes.ts'

const base = () => basePath().replace(/\/+$/, '')

/** The in-app path of a page address; the application's root is the home screen. */
function pathOf(pathname: string): string {
  const prefix = base()
  const path = pathname.startsWith(`${prefix}/`) ? pathname.slice(prefix.length) : pathname === prefix ? '' : pathname
  return path === '' || path === '/' ? '/home' : path
}

/** An entry of the history gets its name when it is first shown, and keeps it over a reload. */
function entryName(): string {
  const known = history.state?.orvanEntry
  if (known) return known
  const name = randomHex()
  history.replaceState({ ...history.state, orvanEntry: name }, '')
  return name
}

class Router {
  #path = $state(pathOf(location.pathname))
  #search = $state(location.search)
  #query = $derived(new URLSearchParams(this.#search))
  #match = $derived(matchRoute(this.#path))
  #landing = location.pathname
  #entry = entryName()

  #leaving = new Listeners()
  /** The history led here, not a link. */
  returning = false

  constructor() {
    // Screens restore their own position, after their content is back.
    history.scrollRestoration = 'manual'
    addEventListener('popstate', () => {
      this.#leaving.call()
      this.returning = true
      this.#read()
    })
  }

  /** The path that the browser has loaded; the sign-in or the picker may have led elsewhere since, and lead back. */
  get landing(): string {
    return this.#landing
  }

  /** The entry of the history that is on show. An address may have several, each left at another place. */
  get entry(): string {
    return this.#entry
  }

  /** Called before the address changes, while the screen still stands as it was left. */
  onLeave(fn: () => void): () => void {
    return this.#leaving.add(fn)
  }

  /** Something stands in for the screen, which will come back at the same address. */
  giveWay(): void {
    this.#leaving.call()
    this.returning = true
  }

  get path(): string {
    return this.#path
  }
  get query(): URLSearchParams {
    return this.#query
  }
  /** "?" and the query, or empty. */
  get search(): string {
    const query = String(this.#query)
    return query && `?${query}`
  }
  get match(): RouteMatch {
    return this.#match
  }
  get route(): Route {
    return this.#match.route
  }

  #read(): void {
    this.#path = pathOf(location.pathname)
    this.#search = location.search
    this.#entry = entryName()
  }

  /** The link target of an in-app path; the empty path gives the application's base. */
  href(path: string): string {
    return path === '' ? basePath() : base() + path
  }

  go(path: string, replace = false): void {
    this.#leaving.call()
    this.returning = false
    const target = this.href(path)
    if (replace) history.replaceState(history.state, '', target)
    else history.pushState({ orvanInner: true }, '', target)
    this.#read()
  }

  /** To the screen before this one; where the tab began with this one, to its parent. */
  back(): boolean {
    const parent = history.state?.orvanInner ? undefined : routeById(this.route.parent)
    if (parent) this.go(parent.path, true)
    else history.back()
    return true
  }

  /** Goes to the parent of the current route; false when it has none. */
  up(): boolean {
    const parent = routeById(this.route.parent)
    if (!parent) return false
    this.go(parent.path)
    return true
  }
}

export const router = new Router()

/** Where a link leads within the application; nothing for links that leave it. */
export function linkPath(link: HTMLAnchorElement | null): string | undefined {
  if (!link?.href || link.hasAttribute('target') || link.hasAttribute('download')) return
  const address = new URL(link.href)
  const root = `${base()}/`
  if (address.origin !== location.origin || !address.pathname.startsWith(root)) return
  const path = address.pathname.slice(root.length - 1)
  // The server answers these itself: provider sign-ins, media, files.
  return /^\/(api|m)\//.test(path) ? undefined : path + address.search
}

/** Turns clicks on in-app links into navigation without a reload. */
export function onLinkClick(event: MouseEvent): void {
  if (event.defaultPrevented || event.button !== 0) return
  if (event.ctrlKey || event.metaKey || event.shiftKey || event.altKey) return
  const path = linkPath(event.target instanceof Element ? event.target.closest('a') : null)
  if (path === undefined) return
  event.preventDefault()
  router.go(path)
}
