import { listen } from './dom.ts'
import { Listeners } from './listeners.ts'
import { HOME, matchRoute, type RouteMatch, routeById } from './routes.ts'

/** Keeps no state of its own: the address is read anew each time, so the browser's Back needs no care. */
export class LiteRouter {
  #base = new URL('.', document.baseURI).pathname.replace(/\/+$/, '')
  #listeners = new Listeners()

  subscribe = this.#listeners.add
  destroy = listen(window, 'popstate', () => this.#listeners.call())

  constructor() {
    if (!this.#below(location)) history.replaceState(null, '', this.href(HOME) + location.search + location.hash)
  }

  get path(): string {
    return this.#below(location) || HOME
  }

  get query(): URLSearchParams {
    return new URLSearchParams(location.search)
  }

  get match(): RouteMatch {
    return matchRoute(this.path)
  }

  href = (path: string): string => this.#base + path

  go(path: string, replace = false): void {
    history[replace ? 'replaceState' : 'pushState'](null, '', this.href(path))
    this.#listeners.call()
  }

  up(): boolean {
    const parent = routeById(this.match.route.parent)
    if (parent) this.go(parent.path)
    return parent !== undefined
  }

  /** Follows plain clicks on links into the application without loading the page again. */
  onClick = (event: MouseEvent): void => {
    const { defaultPrevented, button, metaKey, ctrlKey, shiftKey, altKey, target } = event
    if (defaultPrevented || button !== 0 || metaKey || ctrlKey || shiftKey || altKey) return
    const link = target instanceof Element ? target.closest('a') : null
    if (!link?.href || link.target || link.hasAttribute('download')) return
    const address = new URL(link.href)
    const path = this.#below(address)
    if (address.origin !== location.origin || path === undefined) return
    event.preventDefault()
    this.go((path || '/') + address.search)
  }

  /** The path below the base, empty for the base itself; nothing outside it. */
  #below({ pathname }: { pathname: string }): string | undefined {
    if (!`${pathname}/`.startsWith(`${this.#base}/`)) return
    return pathname.slice(this.#base.length).replace(/^\/$/, '')
  }
}
