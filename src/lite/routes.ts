/*
 * Holds the table of screens and turns a path into a route with its parameters. A path first has
 * catalogue addresses rewritten to the screen of their kind, then is tried against the table from
 * top to bottom, and falls to notFound when no pattern fits. The rail is picked from the same
 * table by id when the module loads.
 */
import { matchPattern } from '#core/plain/match-pattern.ts'
import { inAndroidApp } from './client.ts'
import type { TextKey } from './texts.ts'

export interface Route {
  id: string
  path: string
  titleKey: TextKey
  /** The entry of the rail that lights up. */
  section?: string
  /** Where Back leads. */
  parent?: string
}

export interface RouteMatch {
  route: Route
  params: Record<string, string>
}

export const HOME = '/home'

const routes: Route[] = [
  { id: 'home', path: HOME, titleKey: 'nav.home', section: 'home' },
  { id: 'libraryFilms', path: '/library/films', titleKey: 'nav.films', section: 'films', parent: 'home' },
  { id: 'librarySeries', path: '/library/series', titleKey: 'nav.series', section: 'series', parent: 'home' },
  { id: 'search', path: '/search', titleKey: 'nav.search', section: 'search', parent: 'home' },
  { id: 'film', path: '/film/:id', titleKey: 'screen.film', section: 'films', parent: 'libraryFilms' },
  { id: 'series', path: '/series/:id', titleKey: 'screen.series', section: 'series', parent: 'librarySeries' },
  { id: 'player', path: '/play/:id', titleKey: 'screen.player', parent: 'home' },
  { id: 'settings', path: '/settings', titleKey: 'screen.settings', section: 'settings', parent: 'home' },
]
// Has to run before railRoutes is built, which looks its ids up once, at load.
if (inAndroidApp) {
  routes.push({ id: 'downloads', path: '/downloads', titleKey: 'nav.downloads', section: 'downloads', parent: 'home' })
}

/**
 * Kept out of the table, so routeById does not find it and its empty path is never tried.
 */
const notFound: Route = { id: 'notFound', path: '', titleKey: 'screen.notFound', parent: 'home' }

export const routeById = (id: string | undefined): Route | undefined => routes.find((route) => route.id === id)

/**
 * The order here is the order of the result; downloads drops out outside the Android app.
 */
export const railRoutes = ['search', 'home', 'libraryFilms', 'librarySeries', 'downloads', 'settings']
  .map(routeById)
  .filter((route) => route !== undefined)

/** A title of the catalogue is shown by the screen of its kind. */
const CATALOGUE_TITLE = /^\/discover\/title\/(tmdb(?::|%3[aA])(film|series)(?::|%3[aA])\d+)\/*$/

export function matchRoute(path: string): RouteMatch {
  // The path /discover/title/tmdb:film:603/ becomes /film/tmdb:film:603; a path of another form
  // passes unchanged.
  const own = path.replace(CATALOGUE_TITLE, '/$2/$1')
  for (const route of routes) {
    const params = matchPattern(route.path, own)
    if (params) return { route, params }
  }
  return { route: notFound, params: {} }
}

/** The module that draws a route; none where the shell draws all of it. */
export function moduleOf({ id }: Route): 'Browse' | 'Native' | undefined {
  if (id === 'settings' || id === 'downloads') return inAndroidApp ? 'Native' : undefined
  return id === 'notFound' ? undefined : 'Browse'
}
