import { type ApiClient, api, call } from '#core/api/client.ts'
import type { NotificationsExchanges } from './exchanges.ts'

export const createPushApi = (client: ApiClient<NotificationsExchanges> = api()) => ({
  unsubscribe: (token: string) => call(client.POST('/notifications/unsubscribe', { body: { token } })),
})
