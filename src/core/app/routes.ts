/*
 * Maps in-app paths to screens and decides whether a visitor may stay on one. A constant table
 * holds the rows; its literal ids become the `RouteId` type, and `routes` offers the same rows as
 * plain `Route` values. The router passes its path through `matchRoute` and follows `parent` ids
 * back to rows with `routeById`. `routeGuard` weighs a route's `access` against the session
 * status, and may send a visitor to the sign-in with a `next` path, which `safeNextPath` checks on
 * the way back.
 */
import { matchPattern } from '../plain/match-pattern.ts'

/**
 * The shape that the rows are checked against. `id` and `parent` are plain strings here because
 * `RouteId` is itself derived from the table; the compiler therefore accepts a `parent` that names
 * no row, and only the test on parents catches it.
 */
interface Entry {
  id: string
  /** Slash-separated; a segment `:name` matches one non-empty segment. */
  path: string
  titleKey: string
  namespace?: string
  alsoNamespaces?: readonly string[]
  /**
   * `full` screens take the whole page: no navigation, top bar or mini player. Those with their `own` header stand
   * beside the rail, and on phones in the place of everything.
   */
  chrome?: 'full' | 'own'
  /** Set on pages that open without a signed-in account and a chosen profile. */
  access?: 'anyone' | 'signedOut'
  /** Closed on a kids profile, whatever its account may do. */
  adults?: true
  /** The navigation entry that lights up. */
  section?: string
  /** Where "up" leads. */
  parent?: string
}

/**
 * The union of the ids as written in the table, so a new row extends it and a renamed one breaks
 * the code that still uses the old id.
 */
export type RouteId = (typeof table)[number]['id']
/** The wizard stands outside the shell. */
export type WizardRouteId = 'setup' | 'setupStep'

/** One entry of the route table. */
export interface Route extends Entry {
  /**
   * `notFound` is added by hand because it has no row in the table.
   */
  id: RouteId | 'notFound'
}

/**
 * The params are keyed by the names in the pattern and hold decoded values: '/film/a%20b' gives `{
 * id: 'a b' }`. They are empty for a path without parameters and for both fallbacks of
 * `matchRoute`.
 */
export interface RouteMatch {
  route: Route
  params: Record<string, string>
}

/**
 * Spread into rows that open in every session status, since `routeGuard` sends nobody away from
 * 'anyone'. `as const` keeps the two values literal; widened to string they would no longer fit
 * `Entry`.
 */
const signedOutPage = { access: 'anyone', chrome: 'full' } as const
const screens = { namespace: 'screens' } as const
/**
 * What the admin rows share. In a spread the later key wins, so a row that needs another `section`
 * has to set it after `...admin`.
 */
const admin = { ...screens, adults: true, section: 'admin' } as const

/**
 * `as const` keeps every id a literal for `RouteId`, while `satisfies` checks the rows without
 * widening them. `matchRoute` takes the first row that fits, so a fixed path that a pattern would
 * also match, such as a '/lists/new' beside '/lists/:id', has to stand above that pattern. A row
 * without `access` is for signed-in visitors, which makes that the default for a new screen.
 */
const table = [
  { id: 'signin', path: '/signin', titleKey: 'screen.signin', namespace: 'auth', access: 'signedOut', chrome: 'full' },
  { id: 'invite', path: '/invite', titleKey: 'screen.invite', namespace: 'auth', ...signedOutPage },
  // Approving a code needs an account, so a signed-out phone signs in first and comes back to its code.
  {
    id: 'link',
    path: '/link',
    titleKey: 'screen.link',
    namespace: 'account',
    alsoNamespaces: ['auth'],
    chrome: 'full',
  },
  {
    id: 'email-link',
    path: '/email-change/:action',
    titleKey: 'screen.emailChange',
    namespace: 'account',
    alsoNamespaces: ['auth'],
    ...signedOutPage,
  },
  {
    id: 'unsubscribe',
    path: '/unsubscribe',
    titleKey: 'screen.unsubscribe',
    namespace: 'notifications',
    alsoNamespaces: ['auth'],
    ...signedOutPage,
  },
  {
    id: 'forgot',
    path: '/forgot-password',
    titleKey: 'screen.forgot',
    namespace: 'recovery',
    alsoNamespaces: ['auth'],
    ...signedOutPage,
  },
  {
    id: 'reset',
    path: '/reset-password',
    titleKey: 'screen.reset',
    namespace: 'recovery',
    alsoNamespaces: ['auth'],
    ...signedOutPage,
  },
  {
    id: 'verify',
    path: '/verify-email',
    titleKey: 'screen.verify',
    namespace: 'recovery',
    alsoNamespaces: ['auth'],
    ...signedOutPage,
  },
  {
    id: 'public',
    path: '/p/:token',
    titleKey: 'screen.public',
    namespace: 'social',
    alsoNamespaces: ['discover', 'player', 'server'],
    ...signedOutPage,
  },

  { id: 'home', path: '/home', titleKey: 'nav.home', namespace: 'home', alsoNamespaces: ['browse'], section: 'home' },
  {
    id: 'search',
    path: '/search',
    titleKey: 'nav.search',
    namespace: 'search',
    alsoNamespaces: ['browse', 'discover'],
    section: 'search',
    parent: 'home',
  },
  { id: 'libraryFilms', path: '/library/films', titleKey: 'browse.title.films', section: 'films', parent: 'home' },
  { id: 'librarySeries', path: '/library/series', titleKey: 'browse.title.series', section: 'series', parent: 'home' },
  { id: 'libraryMusic', path: '/library/music', titleKey: 'browse.title.music', section: 'music', parent: 'home' },
  {
    id: 'collections',
    path: '/collections',
    titleKey: 'browse.title.collections',
    section: 'films',
    parent: 'libraryFilms',
  },
  {
    id: 'collection',
    path: '/collections/:id',
    titleKey: 'browse.title.collection',
    section: 'films',
    parent: 'collections',
  },
  {
    id: 'film',
    path: '/film/:id',
    titleKey: 'browse.title.film',
    namespace: 'browse',
    section: 'films',
    parent: 'libraryFilms',
  },
  {
    id: 'series',
    path: '/series/:id',
    titleKey: 'browse.title.seriesOne',
    namespace: 'browse',
    section: 'series',
    parent: 'librarySeries',
  },
  { id: 'album', path: '/album/:id', titleKey: 'browse.title.album', section: 'music', parent: 'libraryMusic' },
  { id: 'artist', path: '/artist/:id', titleKey: 'browse.title.artist', section: 'music', parent: 'libraryMusic' },

  {
    id: 'discover',
    path: '/discover',
    titleKey: 'screen.discover',
    namespace: 'discover',
    alsoNamespaces: ['screens'],
    section: 'discover',
    parent: 'home',
  },
  {
    id: 'discoverAll',
    path: '/discover/all/:category',
    titleKey: 'screen.discover',
    namespace: 'discover',
    section: 'discover',
    parent: 'discover',
  },
  {
    id: 'discoverBrowse',
    path: '/discover/browse/:axis/:kind/:key',
    titleKey: 'screen.discover',
    namespace: 'discover',
    section: 'discover',
    parent: 'discover',
  },
  {
    id: 'discoverPerson',
    path: '/discover/person/:ref',
    titleKey: 'screen.discoverPerson',
    namespace: 'discover',
    section: 'discover',
    parent: 'discover',
  },
  {
    id: 'discoveryTitle',
    path: '/discover/title/:ref',
    titleKey: 'screen.discoveryTitle',
    namespace: 'discover',
    alsoNamespaces: ['browse'],
    section: 'discover',
    parent: 'discover',
  },
  {
    id: 'requests',
    path: '/requests',
    titleKey: 'screen.requests',
    ...screens,
    alsoNamespaces: ['discover'],
    parent: 'discover',
  },

  {
    id: 'friends',
    path: '/friends',
    titleKey: 'screen.friends',
    namespace: 'social',
    alsoNamespaces: ['screens'],
    section: 'friends',
    parent: 'home',
  },
  {
    id: 'recommendations',
    path: '/recommendations',
    titleKey: 'screen.recommendations',
    namespace: 'social',
    alsoNamespaces: ['screens'],
    section: 'friends',
    parent: 'friends',
  },
  {
    id: 'lists',
    path: '/lists',
    titleKey: 'screen.lists',
    namespace: 'social',
    alsoNamespaces: ['screens'],
    section: 'lists',
    parent: 'home',
  },
  {
    id: 'list',
    path: '/lists/:id',
    titleKey: 'screen.list',
    namespace: 'social',
    alsoNamespaces: ['screens', 'browse'],
    section: 'lists',
    parent: 'lists',
  },
  {
    id: 'watchlist',
    path: '/watchlist',
    titleKey: 'screen.watchlist',
    namespace: 'social',
    alsoNamespaces: ['screens', 'browse'],
    section: 'lists',
    parent: 'lists',
  },
  {
    id: 'sharing',
    path: '/sharing',
    titleKey: 'screen.sharing',
    ...screens,
    adults: true,
    section: 'sharing',
    parent: 'home',
  },

  { id: 'who', path: '/who', titleKey: 'screen.who', namespace: 'profiles', chrome: 'full' },
  {
    id: 'settings',
    path: '/settings',
    titleKey: 'screen.settings',
    namespace: 'account',
    alsoNamespaces: ['auth', 'screens', 'subtitles'],
    section: 'settings',
    parent: 'home',
  },
  { id: 'apps', path: '/apps', titleKey: 'account.apps.title', namespace: 'account', parent: 'home' },
  {
    id: 'account',
    path: '/settings/account',
    titleKey: 'screen.account',
    namespace: 'account',
    alsoNamespaces: ['auth', 'screens'],
    section: 'settings',
    parent: 'settings',
  },
  {
    id: 'sessions',
    path: '/settings/sessions',
    titleKey: 'screen.sessions',
    namespace: 'account',
    alsoNamespaces: ['auth', 'screens'],
    section: 'settings',
    parent: 'settings',
  },
  {
    id: 'subtitles',
    path: '/settings/subtitles',
    titleKey: 'subtitles.title',
    namespace: 'subtitles',
    section: 'settings',
    parent: 'settings',
  },
  {
    id: 'notifications',
    path: '/notifications',
    titleKey: 'screen.notifications',
    namespace: 'notifications',
    parent: 'home',
  },
  { id: 'player', path: '/play/:id', titleKey: 'screen.player', namespace: 'player', chrome: 'full', parent: 'home' },
  {
    id: 'nowPlaying',
    path: '/now-playing',
    chrome: 'own',
    titleKey: 'screen.nowPlaying',
    namespace: 'music',
    alsoNamespaces: ['screens'],
    section: 'music',
    parent: 'libraryMusic',
  },
  {
    id: 'trip',
    path: '/trip',
    titleKey: 'screen.trip',
    namespace: 'screens',
    alsoNamespaces: ['browse'],
    section: 'trip',
    parent: 'home',
  },

  { id: 'admin', path: '/admin', titleKey: 'screen.admin', ...admin, parent: 'home' },
  { id: 'adminResources', path: '/admin/resources', titleKey: 'screen.admin.resources', ...admin, parent: 'admin' },
  { id: 'adminSecurity', path: '/admin/security', titleKey: 'screen.admin.security', ...admin, parent: 'admin' },
  { id: 'adminUpdates', path: '/admin/updates', titleKey: 'screen.admin.updates', ...admin, parent: 'admin' },
  { id: 'adminCleanup', path: '/admin/cleanup', titleKey: 'screen.admin.cleanup', ...admin, parent: 'admin' },
  {
    id: 'adminIntegrations',
    path: '/admin/integrations',
    titleKey: 'screen.admin.integrations',
    ...admin,
    parent: 'admin',
  },
  {
    id: 'adminIntegration',
    path: '/admin/integrations/:id',
    titleKey: 'screen.admin.integrations',
    ...admin,
    parent: 'adminIntegrations',
  },

  { id: 'setup', path: '/setup', titleKey: 'screen.setup', namespace: 'setup', chrome: 'full' },
  { id: 'setupStep', path: '/setup/:step', titleKey: 'screen.setup', namespace: 'setup', chrome: 'full' },
] as const satisfies readonly Entry[]

/**
 * Typed as `Route`, each row can be asked for its optional fields; the literal types of the table
 * lack those that a row leaves out.
 */
export const routes: readonly Route[] = table

/**
 * Kept out of the table, so no path matches it and `routeById('notFound')` finds nothing. Its
 * parent gives "up" and "back" somewhere to go. Without `access` it sends an anonymous visitor to
 * the sign-in, with the unknown address as the next path.
 */
const notFound: Route = { id: 'notFound', path: '', titleKey: 'screen.notFound', parent: 'home' }

/** The route of an in-app path; an address that cannot be decoded matches none. */
export function matchRoute(path: string): RouteMatch {
  for (const route of routes) {
    const params = matchPattern(route.path, path)
    // A match without parameters is an empty object, which is still truthy; only a path that does
    // not fit moves on to the next row.
    if (params) return { route, params }
  }
  // Whoever has half a public link has no account: signing in would not help.
  const half = /^\/p(\/|$)/.test(path) ? routeById('public') : undefined
  // '/p', '/p/' and '/p/%E0%A4' all get here, as their token is empty or cannot be decoded. They
  // open the public screen with empty params, so that screen must cope without a token. '/people'
  // fails the expression and becomes `notFound`.
  return { route: half ?? notFound, params: {} }
}

/**
 * Accepts undefined so that callers can hand over `route.parent` unchecked; a route without a
 * parent simply finds no row.
 */
export const routeById = (id: string | undefined): Route | undefined => routes.find((route) => route.id === id)

/**
 * Goes by the prefix, which covers 'setup' and 'setupStep'. Any later id that begins with 'setup'
 * would count as part of the wizard too.
 */
export const isWizardRoute = (route: Route): boolean => route.id.startsWith('setup')

/**
 * Answers the value when it is an in-app path. It comes from the address, and browsers read
 * backslashes and control characters in ways that lead to another site.
 */
export function safeNextPath(value: string | null | undefined, origin = location.origin): string | undefined {
  // biome-ignore lint/suspicious/noControlCharactersInRegex: these are what is refused
  if (!value || !/^\/(?!\/)[^\\\u0000-\u001f\u007f]*$/.test(value)) return
  // The constructor throws when value and origin make no address together, for instance when an
  // opaque origin reads "null". That counts as a refusal rather than an error for the caller.
  try {
    // A second check by the browser's own parser, after the expression has refused a leading '//',
    // backslashes and control characters. The value is returned as it came, query included, not as
    // the parser would rewrite it.
    return new URL(value, origin).origin === origin ? value : undefined
  } catch {
    return
  }
}

/**
 * The guard acts on 'signedIn' and 'anonymous' alone; in the other states it is not known who is
 * there.
 */
export type SessionStatus = 'loading' | 'signedIn' | 'anonymous' | 'offline' | 'unavailable' | 'rate_limited'

/** Where a visitor has to go instead of the route, or nothing to stay. `search` is "?" and the query, or empty. */
export function routeGuard(status: SessionStatus, route: Route, path: string, search: string): string | undefined {
  // Path and query are encoded as one value, so that the query's own '?' and '&' stay inside
  // `next`: '/link' with '?code=AB-12' becomes '/signin?next=%2Flink%3Fcode%3DAB-12'.
  if (status === 'anonymous' && !route.access) return `/signin?next=${encodeURIComponent(path + search)}`
  // Pages for 'anyone' stay open after signing in; only those marked 'signedOut' are left.
  if (status === 'signedIn' && route.access === 'signedOut') {
    // `get` has already decoded the value, so the check sees the real path. A missing or refused
    // one leads home.
    return safeNextPath(new URLSearchParams(search).get('next')) ?? '/home'
  }
  // While the status is loading, offline or refused, the visitor stays, so '/settings' still opens
  // without a network.
  return
}
