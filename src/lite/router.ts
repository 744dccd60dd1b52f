import { Listeners } from '#core/plain/listeners.ts'
import { listen } from './dom.ts'
import { HOME, matchRoute, type RouteMatch, routeById } from './routes.ts'

/** The route is read anew from the address each time, so the browser's Back needs no care. */
export class LiteRouter {
  #base = new URL('.', document.baseURI).pathname.replace(/\/+$/, '')
  #listeners = new Listeners()
  #shown: string
  #closeCover: (() => void) | undefined

  subscribe = this.#listeners.add
  destroy = listen(window, 'popstate', () => this.#onHistory())

  constructor() {
    if (!this.#below(location)) history.replaceState(null, '', this.href(HOME) + location.search + location.hash)
    this.#shown = location.href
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
    this.#shown = location.href
    this.#listeners.call()
  }

  /** For what lies over a screen: the browser's Back closes it and stays on the screen. Answers how to end that. */
  cover = (close: () => void): (() => void) => {
    history.pushState(null, '')
    this.#closeCover = close
    return () => {
      this.#closeCover = undefined
    }
  }

  up(): boolean {
    const parent = routeById(this.match.route.parent)
    if (parent) this.go(parent.path)
    return parent !== undefined
  }

  #onHistory(): void {
    const isSame = location.href === this.#shown
    const close = this.#closeCover
    this.#shown = location.href
    close?.()
    if (!isSame) this.#listeners.call()
    // A cover that was closed otherwise has left its entry behind.
    else if (!close) history.back()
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
