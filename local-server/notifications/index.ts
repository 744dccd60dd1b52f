import type { NotificationsExchanges } from '#notifications/exchanges.ts'
import { type Feature, invalid } from '../handlers.ts'
import type { Household } from '../household.ts'

const TOKEN = 'quiet-please'

/** Only the way out of notification mails so far; one of them lies in the mailbox from the start. */
export function notificationsFeature({ mail }: Household): Feature<NotificationsExchanges> {
  mail.send({
    to: 'tom@orvan.test',
    subject: 'Three new films this week',
    text: 'They wait for you on the home screen.',
    path: `/unsubscribe?t=${TOKEN}`,
  })
  return {
    open: ['/notifications/unsubscribe'],
    handlers: {
      '/notifications/unsubscribe': {
        post({ body }) {
          if (body.token !== TOKEN) throw invalid({ '/token': 'invalid' })
        },
      },
    },
  }
}
