/*
 * Types only, nothing here runs: each path of the social API is tied to the methods it takes, and
 * each method to the shapes of its path parameters, query, body and answer. A name in braces in a
 * path comes back as a key under `path`, so the two have to be changed together. An `answer` of
 * undefined means that success itself is all a caller learns. The records that travel come from
 * `records.ts`.
 */
import type {
  FriendActivity,
  FriendProfile,
  GuestPolicy,
  ListPatch,
  ListVisibility,
  PublicLink,
  PublicLinkCreate,
  RecommendationPage,
  RecommendBody,
  TitleList,
  TitleListPage,
  WatchlistPage,
} from './records.ts'

/** A mark on a title: 404 when it is not set. */
interface TitleMark {
  /**
   * Both outcomes come without a value, so whether the mark is set is read from success or
   * failure.
   */
  get: { path: { item_id: string }; answer: undefined }
  put: { path: { item_id: string }; answer: undefined }
  delete: { path: { item_id: string }; answer: undefined }
}

export interface SocialExchanges {
  '/me/friends': { get: { query: { limit: number }; answer: FriendActivity } }
  '/me/friends/lists': { get: { query: { limit: number }; answer: { lists: TitleList[] } } }
  '/me/watchlist': { get: { query: { limit: number; cursor?: string }; answer: WatchlistPage } }
  '/me/watchlist/{item_id}': TitleMark
  '/me/favourites/{item_id}': TitleMark
  '/me/private': { get: { answer: { item_ids: string[] } } }
  '/me/private/{item_id}': Omit<TitleMark, 'get'>
  '/me/lists': {
    get: { answer: { lists: TitleList[] } }
    /**
     * The answer is the whole list, as its id is not in the body that was sent.
     */
    post: { body: { title: string; visibility: ListVisibility }; answer: TitleList }
  }
  '/lists/{list_id}': {
    get: { path: { list_id: string }; answer: TitleListPage }
    patch: { path: { list_id: string }; body: ListPatch; answer: TitleList }
    delete: { path: { list_id: string }; answer: undefined }
  }
  '/lists/{list_id}/items/{item_id}': {
    /**
     * Neither of these two gives the list back, so a count or an order that is on show has to be
     * adjusted by the caller.
     */
    put: { path: { list_id: string; item_id: string }; answer: undefined }
    delete: { path: { list_id: string; item_id: string }; answer: undefined }
  }
  /** The whole new order. */
  '/lists/{list_id}/order': { put: { path: { list_id: string }; body: { item_ids: string[] }; answer: undefined } }
  '/me/recommend/recipients': { get: { answer: { profiles: FriendProfile[] } } }
  '/recommend': { post: { body: RecommendBody; answer: { sent: number } } }
  '/me/recommendations': { get: { query: { limit: number; cursor?: string }; answer: RecommendationPage } }
  '/me/public-links': {
    /**
     * The policy for guests comes along with the links, so one reading tells both.
     */
    get: { answer: { links: PublicLink[]; guest: GuestPolicy } }
    post: { body: PublicLinkCreate; answer: PublicLink }
  }
  '/me/public-links/{link_id}': { delete: { path: { link_id: string }; answer: undefined } }
  /** Without a PIN the old one can be entered again. */
  '/me/public-links/{link_id}/pin': { post: { path: { link_id: string }; body: { pin?: string }; answer: undefined } }
  '/me/public-links/{link_id}/devices/{device_id}': {
    delete: { path: { link_id: string; device_id: string }; answer: undefined }
  }
  '/me/recommendations/{recommendation_id}': { delete: { path: { recommendation_id: string }; answer: undefined } }
}
