/** What stops or steers the messages of the server. */
export interface NotificationsExchanges {
  '/notifications/unsubscribe': { post: { body: { token: string }; answer: undefined } }
}
