/*
 * Lists the screens for finding and requesting titles, some at a fixed address and some at one
 * worked out during the visit. A studio, a person and a catalogue title are addressed by
 * references, so their entries first ask the API for a title and build the path from its answer.
 * Where `open` is given, it then presses something on the loaded page.
 */
import type { Page } from 'playwright-core'
import { titlesOf } from './library.ts'
import type { Ask, Place } from './place.ts'

/** A film that the catalogue has and the library lacks. */
async function awayFilm(ask: Ask) {
  // The search has to find at least one film without `in_library`, or reading `ref` of the missing
  // card throws.
  const { items } = await ask('/discover/find?kind=film&q=from')
  return ask(`/discover/title/${items.find((card: { in_library?: object }) => !card.in_library).ref}`)
}

/** The sheet on a phone, the panel of genres elsewhere. */
const openFilters = (page: Page) => page.locator('main .chip:is([aria-haspopup], [aria-expanded])').first().click()

export const discover: Place[] = [
  { name: 'discover', at: '/discover' },
  { name: 'discover-music', at: '/discover?type=music' },
  { name: 'discover-filters', at: '/discover?type=series&year=2010s&rating=7', open: openFilters },
  {
    name: 'discover-album',
    at: '/discover/all/new_releases',
    // Several albums can match, and `first()` keeps the click from failing over that.
    open: (page) => page.locator('button[data-testid=discover-album]').first().click(),
  },
  { name: 'discover-category', at: '/discover/all/top_rated_films' },
  { name: 'discover-decade', at: '/discover/browse/year/film/2020s' },
  { name: 'discover-missing', at: '/discover/browse/genre/film/999' },
  {
    name: 'discover-studio',
    at: async ({ ask }) => `/discover/browse/studio/film/${(await awayFilm(ask)).studios[0].ref}`,
  },
  { name: 'discover-person', at: async ({ ask }) => `/discover/person/${(await awayFilm(ask)).crew[0].person}` },
  {
    name: 'catalogue-title',
    // Needs a requested series among the titles answered, as only such a one has a `catalog_ref`.
    at: async ({ ask }) =>
      `/discover/title/${(await titlesOf(ask, 'series')).find((each) => each.catalog_ref)?.catalog_ref}`,
  },
  { name: 'requests', at: '/requests', as: 'daniel@orvan.test' },
  { name: 'requests-all', at: '/requests?tab=all' },
  { name: 'requests-failed', at: '/requests?tab=failed' },
  {
    name: 'requests-decline',
    at: '/requests?tab=approvals',
    // `nth` counts from zero, over the buttons of all requested items together: 1 is the second
    // button of the first item if that has two.
    open: (page) => page.locator('li[data-state=requested] button').nth(1).click(),
  },
  { name: 'requests-members', at: '/requests?tab=members' },
]
