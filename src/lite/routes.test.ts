/*
 * Checks which route and which decoded id a path leads to, trailing slashes, catalogue titles and
 * unknown paths included.
 */
import { expect, test } from 'vitest'
import { matchRoute } from './routes.ts'

// An escape that is no valid UTF-8, such as %E0 alone, finds no route instead of throwing.
test.for([
  ['/library/films/', 'libraryFilms', undefined],
  ['/film/a%2Fb', 'film', 'a/b'],
  ['/discover/title/tmdb%3Aseries%3a1399', 'series', 'tmdb:series:1399'],
  ['/discover/title/tmdb:film:603/', 'film', 'tmdb:film:603'],
  ['/discover/title/imdb:tt1', 'notFound', undefined],
  ['/film/', 'notFound', undefined],
  ['/film/%E0', 'notFound', undefined],
  ['/downloads', 'notFound', undefined],
] as const)('%s is the route %s', ([path, id, title]) => {
  const { route, params } = matchRoute(path)
  expect([route.id, params.id]).toEqual([id, title])
})
