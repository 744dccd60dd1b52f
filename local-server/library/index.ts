/*
 * Joins the handlers for items, collections and pictures with those of the home screen and of
 * search into one feature. A handler for an item first calls `library.open`, which finds the entry
 * and checks access, and only then views, lists or marks it. One set of collections, made here,
 * serves the home rows, the collection pages and the pictures.
 */
import type { HomeExchanges, LibraryExchanges, SearchExchanges } from '#library/exchanges.ts'
import type { Cleanup } from '../admin/cleanup/index.ts'
import type { Catalogue } from '../discover/catalogue.ts'
import type { Requests } from '../discover/requests.ts'
import { absent, type Call, type Feature } from '../handlers.ts'
import type { Household } from '../household.ts'
import type { Friends } from '../social/friends.ts'
import { listItems } from './browse.ts'
import { createCollections } from './collections.ts'
import { homeHandlers } from './home.ts'
import { type Library, mayOpen } from './library.ts'
import { page } from './pages.ts'
import { drawingOf, pictureOf } from './pictures.ts'
import { searchHandlers } from './search.ts'
import { mark } from './viewers.ts'

/** Addresses of pictures, which the client asks for by itself. */
interface PictureExchanges {
  '/img/{ref}': { get: { path: { ref: string }; query: { w: number }; answer: Blob } }
  '/discover/image/{ref}': { get: { path: { ref: string }; query: { w: number }; answer: Blob } }
  '/discover/music/cover/{id}': { get: { path: { id: string }; query: { w: number }; answer: Blob } }
}

type Exchanges = LibraryExchanges & HomeExchanges & SearchExchanges & PictureExchanges

interface Neighbours {
  catalogue: Catalogue
  requests: Requests
  friends: Friends
  cleanup: Cleanup
}

export function libraryFeature(household: Household, library: Library, neighbours: Neighbours) {
  const { requests, catalogue } = neighbours
  const collections = createCollections(library)

  /** Pictures of titles that are not here yet are the catalogue's. */
  const find = (id: string) => library.find(id) ?? library.elsewhere.find(({ item }) => item.id === id)

  async function picture(ref: string, wanted = 320): Promise<Response> {
    // Rounds first and then keeps the width between 16 and 1920: 5 becomes 16, 4000 becomes 1920,
    // and a missing width is 320.
    const width = Math.min(1920, Math.max(16, Math.round(wanted)))
    // The drawing is handed over as a function, so it is made only if `pictureOf` calls for it.
    return (await pictureOf(ref, width, () => drawingOf(ref, find, collections))) ?? absent()
  }
  // Without a session this returns before any picture is looked up.
  const forMembers = ({ session, path, query }: Call<PictureExchanges['/img/{ref}']['get']>) =>
    session && picture(path.ref, query.number('w'))

  return {
    control: {
      addLibrary: library.addLibrary,
    },
    handlers: {
      '/libraries': {
        // A library is named only if the person may open at least one of its entries. The list per
        // library is kept for everybody; the check for the person runs each time and stops at the
        // first hit.
        get: ({ session }) => ({
          items: library.libraries.filter(({ id }) =>
            library
              .list(`any ${id}`, (all) => all.filter((entry) => entry.library === id))
              .some((entry) => mayOpen(session, entry)),
          ),
        }),
      },
      '/libraries/{library_id}/items': { get: (call) => listItems(library, requests, call) },
      '/items/{item_id}': { get: ({ session, path }) => library.detail(session, library.open(session, path.item_id)) },
      '/items/{item_id}/children': {
        get: ({ session, path }) => ({
          items: library.childrenOf(library.open(session, path.item_id)).map((entry) => library.view(session, entry)),
        }),
      },
      '/items/{item_id}/watched': {
        post({ session, path, body }) {
          // The id may name a series, a season or a single title; the mark is set on its leaves,
          // since `view` counts a series from its episodes.
          const leaves = library.leavesOf(library.open(session, path.item_id))
          // `Date.parse` gives NaN for a missing or malformed time, which `||` replaces with the
          // household's present time.
          mark(library.viewer(session), leaves, true, Date.parse(body.at) || household.now())
        },
        // Taking a mark back is dated by the household's clock; a time sent along is not read.
        delete({ session, path }) {
          mark(library.viewer(session), library.leavesOf(library.open(session, path.item_id)), false, household.now())
        },
      },
      '/collections': {
        // The id serves as the key for paging, as it is unique among the collections.
        get: ({ session, query }) =>
          page(collections.list(session), ({ id }) => id, query.number('limit') ?? 60, query.text('cursor')),
      },
      '/collections/{collection_id}': {
        get: ({ session, path }) => collections.open(session, path.collection_id) ?? absent(),
      },

      ...homeHandlers(library, { ...neighbours, collections }),
      ...searchHandlers(household, library, catalogue),

      '/img/{ref}': { get: forMembers },
      // The catalogue's pictures are asked for without a grant, so strangers get them too.
      '/discover/image/{ref}': { get: ({ path, query }) => picture(path.ref, query.number('w')) },
      '/discover/music/cover/{id}': { get: ({ path, query }) => picture(`${path.id}.cover`, query.number('w')) },
    },
  } satisfies Feature<Exchanges>
}
