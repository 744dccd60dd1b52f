/*
 * Lists the screens of the library, and lends other lists the means to find real titles.
 * `titlesOf` goes from a kind to the library's id and then to its items, and `sample` takes the
 * first that is not merely requested. The places call these during the visit, so their addresses
 * hold ids that the server has just given.
 */
import type { Ask, Place } from './place.ts'

type Sample = { id: string; catalog_ref?: string }

/** The first titles of a kind of library. Requested ones stand among them, with a `catalog_ref`. */
export async function titlesOf(ask: Ask, kind: string, view = 'titles'): Promise<Sample[]> {
  // The kind must be one that a library has, such as `movies`; with no match, `library.id` throws
  // on the next line.
  const library = (await ask('/libraries')).items.find((each: { kind: string }) => each.kind === kind)
  return (await ask(`/libraries/${library.id}/items?limit=60&view=${view}`)).items
}

/** The id of something that is in the library. */
export const sample = async (ask: Ask, kind: string, view?: string) =>
  (await titlesOf(ask, kind, view)).find(({ catalog_ref }) => !catalog_ref)?.id

export const library: Place[] = [
  { name: 'home', at: '/home' },
  { name: 'search', at: '/search' },
  { name: 'search-results', at: '/search?q=the' },
  { name: 'films', at: '/library/films' },
  { name: 'all-series', at: '/library/series' },
  { name: 'music', at: '/library/music' },
  { name: 'collections', at: '/collections' },
  { name: 'collection', at: async ({ ask }) => `/collections/${(await ask('/collections?limit=1')).items[0].id}` },
  { name: 'film', at: async ({ ask }) => `/film/${await sample(ask, 'movies')}` },
  { name: 'series', at: async ({ ask }) => `/series/${await sample(ask, 'series')}` },
  { name: 'album', at: async ({ ask }) => `/album/${await sample(ask, 'music', 'albums')}` },
  { name: 'artist', at: async ({ ask }) => `/artist/${await sample(ask, 'music', 'artists')}` },
  { name: 'not-found', at: '/nowhere' },
]
