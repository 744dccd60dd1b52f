/*
 * Joins the inbox, the preferences and push into one feature, and gives tests controls to fill
 * inboxes and inspect subscriptions. One `push` object is shared by its own handlers, the
 * preferences, which count devices from it, and the controls.
 */
import type { NotificationsExchanges } from '#notifications/exchanges.ts'
import type { NotificationRecord } from '#notifications/records.ts'
import { absent, type Feature } from '../handlers.ts'
import type { Household } from '../household.ts'
import { inboxHandlers } from './inbox.ts'
import { prefsHandlers } from './prefs.ts'
import { createPush } from './push.ts'
import { samplePayloads } from './seed.ts'

type Addition = Pick<NotificationRecord, 'kind'> & Partial<Pick<NotificationRecord, 'payload'>>

/**
 * The mail sent here also creates the token for its address, which later mails to that address
 * reuse.
 */
export function notificationsFeature(household: Household) {
  const { accountByEmail, notifier, now } = household
  const push = createPush()
  // So that the way out of the mails can be tried from the start.
  notifier.sendMail('tom@orvan.test', 'Three new films this week', 'They wait for you on the home screen.')

  return {
    open: ['/notifications/unsubscribe'],
    handlers: { ...inboxHandlers(household), ...prefsHandlers(household, push), ...push.handlers },
    control: {
      /** Any number of any kind; without a payload they get the sample's. */
      addNotifications({ email, kind, payload, count = 1 }: Addition & { email: string; count?: number }) {
        // Goes through `deliver`, so the account's channels still apply: a kind with `in_app` off
        // adds nothing to the list. A given payload wins over the sample, and a kind without a
        // sample gets an empty one.
        const account = accountByEmail(email) ?? absent()
        const samples: Record<string, Addition['payload']> = samplePayloads(now())
        for (let i = 0; i < count; i++) notifier.deliver(account, kind, payload ?? samples[kind] ?? {})
      },
      pushSubscriptions: (email: string) => push.of(accountByEmail(email) ?? absent()).map(({ body }) => body),
      renewPushKey: push.renewKey,
    },
  } satisfies Feature<NotificationsExchanges>
}
