/*
 * Leads a route id to the function that draws its screen, and widens the plain host with what such
 * functions use: the API root, the locale and a text lookup bound to that locale. A film or series
 * id goes to the catalogue screen instead when it holds a colon.
 */
import { API } from '../client.ts'
import { lookUp } from '../dictionary.ts'
import type { ScreenHost } from '../host.ts'
import type { BrowseContext, BrowseHost } from './context.ts'
import { libraryScreen } from './grid/library.ts'
import { homeScreen } from './home.ts'
import { searchScreen } from './search.ts'
import { texts } from './texts.ts'
import { catalogueScreen } from './title/catalogue.ts'
import { filmScreen } from './title/film.ts'
import { playerRoute } from './title/player-route.ts'
import { seriesScreen } from './title/series.ts'

type Screen = (ctx: BrowseContext) => void

/** Only references of the catalogue hold a colon. */
const orCatalogue =
  (screen: Screen): Screen =>
  (ctx) =>
    ctx.id.includes(':') ? catalogueScreen(ctx) : screen(ctx)

const screens: Record<string, Screen> = {
  libraryFilms: (ctx) => libraryScreen(ctx, 'movies'),
  librarySeries: (ctx) => libraryScreen(ctx, 'series'),
  search: searchScreen,
  film: orCatalogue(filmScreen),
  series: orCatalogue(seriesScreen),
  player: playerRoute,
}

/**
 * An id without an entry draws the home screen, which is why the table has no row for it.
 */
export const screenOf = (routeId: string): Screen => screens[routeId] ?? homeScreen

export const browseHost = (host: ScreenHost, locale: string): BrowseHost => ({
  ...host,
  api: host.root + API,
  locale,
  text: (key, params) => lookUp(texts, locale, key, params),
})
