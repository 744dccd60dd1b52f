/*
 * Pairs each notification endpoint with its methods, and each method with the query, path or body
 * it takes and the answer it gives. Only types are declared, so nothing of it remains at run time.
 */
import type {
  NotificationPage,
  NotificationPrefs,
  PrefsChange,
  PushKey,
  PushSubscriptionBody,
  UnreadCount,
} from './records.ts'

export interface InboxExchanges {
  '/me/notifications': { get: { query: { cursor?: string; limit?: number }; answer: NotificationPage } }
  '/me/notifications/unread-count': { get: { answer: UnreadCount } }
  '/me/notifications/read': { post: { body: { ids: string[] } | { all: true }; answer: UnreadCount } }
  '/me/notifications/{notification_id}': { delete: { path: { notification_id: string }; answer: undefined } }
}

/** What stops or steers the messages of the server. */
export interface DeliveryExchanges {
  '/me/notifications/prefs': {
    get: { answer: NotificationPrefs }
    /**
     * Takes the change alone but answers with the whole preferences, so a caller can replace what
     * it holds.
     */
    put: { body: PrefsChange; answer: NotificationPrefs }
  }
  '/me/push/key': { get: { answer: PushKey } }
  '/me/push/subscription': {
    put: { body: PushSubscriptionBody; answer: undefined }
    delete: { query: { endpoint: string }; answer: undefined }
  }
  '/notifications/unsubscribe': { post: { body: { token: string }; answer: undefined } }
}

export type NotificationsExchanges = InboxExchanges & DeliveryExchanges
