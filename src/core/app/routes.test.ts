import { expect, test } from 'vitest'
import { matchRoute, routeById, routeGuard, routes, safeNextPath } from './routes.ts'

// An empty or undecodable segment matches no pattern, yet under '/p/' the public screen still
// opens, without a token. '/people' shows that the fallback needs a slash or the end after '/p'.
test.each([
  ['/film/a%20b', 'film', { id: 'a b' }],
  ['/film/', 'notFound', {}],
  ['/film/%E0%A4', 'notFound', {}],
  ['/collections/', 'collections', {}],
  ['/collections/7', 'collection', { id: '7' }],
  ['/discover/browse/genre/film/28', 'discoverBrowse', { axis: 'genre', kind: 'film', key: '28' }],
  ['/settings/account', 'account', {}],
  ['/nowhere', 'notFound', {}],
  ['/p/', 'public', {}],
  ['/p/%E0%A4', 'public', {}],
  ['/people', 'notFound', {}],
])('%s opens %s', (path, id, params) => {
  expect(matchRoute(path)).toMatchObject({ route: { id }, params })
})

test('every parent exists and no two routes share an address', () => {
  // Going up uses the parent's path as it stands, so a parent with a `:name` segment would lead to
  // a literal colon.
  for (const { parent } of routes) if (parent) expect(routeById(parent)?.path).not.toContain(':')
  // Parameter names are dropped first, so '/list/:id' and '/list/:ref' would count as one address.
  expect(new Set(routes.map(({ path }) => path.replace(/:\w+/g, ':')))).toHaveLength(routes.length)
})

test.each([
  ['/library/films?sort=added', true],
  ['/', true],
  ['https://evil.example', false],
  ['//evil.example', false],
  ['/\\evil.example', false],
  ['/\t/evil.example', false],
  ['home', false],
  ['', false],
  [null, false],
])('%j as the next path: %s', (value, safe) => {
  expect(safeNextPath(value, 'https://orvan.example')).toBe(safe ? value : undefined)
})

test('the guard sends visitors where they may be', () => {
  const guard = (status: Parameters<typeof routeGuard>[0], path: string, search = '') =>
    routeGuard(status, matchRoute(path).route, path, search)
  expect(guard('anonymous', '/settings', '?section=notifications')).toBe(
    '/signin?next=%2Fsettings%3Fsection%3Dnotifications',
  )
  expect(guard('anonymous', '/verify-email')).toBeUndefined()
  expect(guard('anonymous', '/link', '?code=AB-12')).toBe('/signin?next=%2Flink%3Fcode%3DAB-12')
  expect(guard('offline', '/settings')).toBeUndefined()
  expect(guard('signedIn', '/verify-email')).toBeUndefined()
  // The guard passes no origin to `safeNextPath`, whose default then reads `location`; outside a
  // browser there is none.
  globalThis.location ??= { origin: 'https://orvan.example' } as Location
  expect(guard('signedIn', '/signin', '?next=%2Fsettings%2Faccount')).toBe('/settings/account')
  expect(guard('signedIn', '/signin', '?next=https%3A%2F%2Fevil.example')).toBe('/home')
})
