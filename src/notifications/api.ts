/*
 * Wraps the notification endpoints in two sets of functions, one for the inbox and one for the
 * delivery channels. Each set takes a typed client, by default the shared one, and passes its
 * requests through the common call helpers.
 */
import { type ApiClient, api, call, callToRemove } from '#core/api/client.ts'
import type { DeliveryExchanges, InboxExchanges } from './exchanges.ts'
import type { PrefsChange, PushSubscriptionBody } from './records.ts'

/** The account's notifications in the application. */
export const notificationsApi = (client: ApiClient<InboxExchanges> = api()) => ({
  list: (query: InboxExchanges['/me/notifications']['get']['query']) =>
    call(client.GET('/me/notifications', { params: { query } })),
  count: () => call(client.GET('/me/notifications/unread-count')),
  // Shares its endpoint with markAllRead: the body either names ids or asks for all.
  markRead: (ids: string[]) => call(client.POST('/me/notifications/read', { body: { ids } })),
  markAllRead: () => call(client.POST('/me/notifications/read', { body: { all: true } })),
  dismiss: (notification_id: string) =>
    callToRemove(client.DELETE('/me/notifications/{notification_id}', { params: { path: { notification_id } } })),
})

/** By which channels they arrive. */
export const createPushApi = (client: ApiClient<DeliveryExchanges> = api()) => ({
  prefs: () => call(client.GET('/me/notifications/prefs')),
  savePrefs: (body: PrefsChange) => call(client.PUT('/me/notifications/prefs', { body })),
  key: () => call(client.GET('/me/push/key')),
  saveSubscription: (body: PushSubscriptionBody) => call(client.PUT('/me/push/subscription', { body })),
  // The endpoint in the query tells which subscription to drop.
  dropSubscription: (endpoint: string) =>
    call(client.DELETE('/me/push/subscription', { params: { query: { endpoint } } })),
  // The account is not part of this path: the token in the body goes with the request.
  unsubscribe: (token: string) => call(client.POST('/notifications/unsubscribe', { body: { token } })),
})

/**
 * Follows the factory, so a changed function changes the type too.
 */
export type PushApi = ReturnType<typeof createPushApi>
