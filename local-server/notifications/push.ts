/*
 * Holds the public half of one generated key pair and, in memory, the push subscriptions made with
 * it. A client reads the key and then stores a subscription under its endpoint, which the account
 * that stored it can delete again. Renewing the key empties the same map.
 */
import { createECDH } from 'node:crypto'
import type { DeliveryExchanges } from '#notifications/exchanges.ts'
import type { PushSubscriptionBody } from '#notifications/records.ts'
import type { AccountState, Session } from '../accounts/state.ts'
import { type Handlers, invalid } from '../handlers.ts'

interface Subscription extends Pick<Session, 'account' | 'profile'> {
  body: PushSubscriptionBody
}

export type Push = ReturnType<typeof createPush>

const newKey = () => createECDH('prime256v1').generateKeys('base64url')

/** The server's key and the devices that subscribed with it. No push is ever sent. */
export function createPush() {
  let public_key = newKey()
  const byEndpoint = new Map<string, Subscription>()
  const of = (account: AccountState) => [...byEndpoint.values()].filter((each) => each.account === account)

  return {
    of,
    /** Subscriptions work only with the key they were made with. */
    renewKey(): string {
      byEndpoint.clear()
      public_key = newKey()
      return public_key
    },
    handlers: {
      '/me/push/key': { get: () => ({ public_key }) },
      '/me/push/subscription': {
        put({ session: { account, profile }, body }) {
          if (!URL.canParse(body.endpoint)) throw invalid({ '/endpoint': 'invalid' })
          // The endpoint is the key, so a second put for it replaces the first, even when another
          // account or profile sends it.
          byEndpoint.set(body.endpoint, { account, profile, body })
        },
        delete({ session, query }) {
          const endpoint = query.text('endpoint') ?? ''
          // An endpoint that is unknown or belongs to another account is left alone without an
          // error.
          if (byEndpoint.get(endpoint)?.account === session.account) byEndpoint.delete(endpoint)
        },
      },
    } satisfies Handlers<Pick<DeliveryExchanges, '/me/push/key' | '/me/push/subscription'>>,
  }
}
