/*
 * Turns the social features into typed requests, one small function for each route. Most pass the
 * client's promise through `call`, and deletions through `callToRemove`; questions of whether a
 * mark exists go through `isSet` as well, which makes a yes or no of the answer. The object keeps
 * no state beyond the client it closes over, which a caller can supply in place of the default.
 * Failures reach the caller as rejections, apart from the missing mark that `isSet` expects.
 */
import { type ApiClient, ApiError, api, call, callToRemove } from '#core/api/client.ts'
import type { SocialExchanges } from './exchanges.ts'
import type { PublicPageExchanges } from './public/exchanges.ts'
import type { ListPatch, ListVisibility, PublicLinkCreate } from './records.ts'

const LONG_PAGE = 50
const INBOX_PAGE = 30

/**
 * Fills the `{item_id}` of the routes that take a title and nothing else.
 */
const item = (item_id: string) => ({ params: { path: { item_id } } })

/** The server keeps a mark as something that is there or not. */
const isSet = (mark: Promise<unknown>): Promise<boolean> =>
  mark.then(
    () => true,
    (error) => {
      // Only a 404 means that the mark is not there. Other failures are thrown on, or a server
      // error would look like a title that was never marked.
      if (error instanceof ApiError && error.status === 404) return false
      throw error
    },
  )

/** Friends, the watchlist, favourites, lists, recommendations and private watching. */
export const socialApi = (client: ApiClient<SocialExchanges & PublicPageExchanges> = api()) => ({
  friends: (limit = LONG_PAGE) => call(client.GET('/me/friends', { params: { query: { limit } } })),
  friendLists: () => call(client.GET('/me/friends/lists', { params: { query: { limit: LONG_PAGE } } })),

  // Gives one page of at most 50 titles; going further takes another call with a cursor.
  watchlist: (cursor?: string) =>
    call(client.GET('/me/watchlist', { params: { query: { limit: LONG_PAGE, cursor } } })),
  /** Whether it is on the watchlist, not whether it was seen. */
  watched: (item_id: string) => isSet(call(client.GET('/me/watchlist/{item_id}', item(item_id)))),
  // A PUT names the mark itself, so by the rules of HTTP repeating it should have the same effect
  // as sending it once.
  addToWatchlist: (item_id: string) => call(client.PUT('/me/watchlist/{item_id}', item(item_id))),
  removeFromWatchlist: (item_id: string) => callToRemove(client.DELETE('/me/watchlist/{item_id}', item(item_id))),

  favourite: (item_id: string) => isSet(call(client.GET('/me/favourites/{item_id}', item(item_id)))),
  addFavourite: (item_id: string) => call(client.PUT('/me/favourites/{item_id}', item(item_id))),
  removeFavourite: (item_id: string) => callToRemove(client.DELETE('/me/favourites/{item_id}', item(item_id))),

  privateTitles: () => call(client.GET('/me/private')),
  watchPrivately: (item_id: string) => call(client.PUT('/me/private/{item_id}', item(item_id))),
  stopWatchingPrivately: (item_id: string) => callToRemove(client.DELETE('/me/private/{item_id}', item(item_id))),

  myLists: () => call(client.GET('/me/lists')),
  createList: (title: string, visibility: ListVisibility) =>
    call(client.POST('/me/lists', { body: { title, visibility } })),
  list: (list_id: string) => call(client.GET('/lists/{list_id}', { params: { path: { list_id } } })),
  // `keepalive` is for a change sent while the page is going away: with fetch, such a request may
  // outlive its page. Browsers limit the size of these bodies, so it is off by default.
  updateList: (list_id: string, patch: ListPatch, keepalive = false) =>
    call(client.PATCH('/lists/{list_id}', { params: { path: { list_id } }, body: patch, keepalive })),
  deleteList: (list_id: string) => callToRemove(client.DELETE('/lists/{list_id}', { params: { path: { list_id } } })),
  addToList: (list_id: string, item_id: string) =>
    call(client.PUT('/lists/{list_id}/items/{item_id}', { params: { path: { list_id, item_id } } })),
  removeFromList: (list_id: string, item_id: string) =>
    callToRemove(client.DELETE('/lists/{list_id}/items/{item_id}', { params: { path: { list_id, item_id } } })),
  // Sends the ids as one sequence in a single request, so their order in the array is what counts.
  reorder: (list_id: string, item_ids: string[]) =>
    call(client.PUT('/lists/{list_id}/order', { params: { path: { list_id } }, body: { item_ids } })),

  recipients: () => call(client.GET('/me/recommend/recipients')),
  // A note that is missing or empty is left out of the body altogether, since spreading a falsy
  // value adds no key.
  recommend: (item_id: string, to: string[], note?: string) =>
    call(client.POST('/recommend', { body: { item_id, to, ...(note && { note }) } })),
  inbox: (cursor?: string) =>
    call(client.GET('/me/recommendations', { params: { query: { limit: INBOX_PAGE, cursor } } })),
  dismissRecommendation: (recommendation_id: string) =>
    callToRemove(client.DELETE('/me/recommendations/{recommendation_id}', { params: { path: { recommendation_id } } })),

  // Looks the page up by its token, while the calls that manage a link take its `link_id`; the two
  // are not interchangeable.
  publicPage: (token: string) => call(client.GET('/public/{token}', { params: { path: { token } } })),
  publicLinks: () => call(client.GET('/me/public-links')),
  createPublicLink: (body: PublicLinkCreate) => call(client.POST('/me/public-links', { body })),
  revokePublicLink: (link_id: string) =>
    callToRemove(client.DELETE('/me/public-links/{link_id}', { params: { path: { link_id } } })),
  /** Sets a new PIN; without one the old can be entered again. */
  changeGuestPin: (link_id: string, pin?: string) =>
    call(client.POST('/me/public-links/{link_id}/pin', { params: { path: { link_id } }, body: pin ? { pin } : {} })),
  // A device is addressed under its link, so both ids are needed.
  removeGuestDevice: (link_id: string, device_id: string) =>
    callToRemove(
      client.DELETE('/me/public-links/{link_id}/devices/{device_id}', { params: { path: { link_id, device_id } } }),
    ),
})
