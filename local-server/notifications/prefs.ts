/*
 * Shows and changes the channels of an account, and switches its mails off through the link below
 * them. `rowsOf` returns the inbox's own row objects, so assigning to a row is what saves a
 * choice. The unsubscribe handler works from the token alone and needs no session.
 */
import type { DeliveryExchanges } from '#notifications/exchanges.ts'
import type { NotificationPrefs } from '#notifications/records.ts'
import { emailChoices, isKnownTimeZone } from '#notifications/settings/prefs.ts'
import { adultsOnly } from '../accounts/checks.ts'
import type { AccountState, Session } from '../accounts/state.ts'
import { type Handlers, invalid } from '../handlers.ts'
import type { Household } from '../household.ts'
import type { Push } from './push.ts'

type Exchanges = Pick<DeliveryExchanges, '/me/notifications/prefs' | '/notifications/unsubscribe'>

export function prefsHandlers({ accountByEmail, mail, notifier }: Household, push: Push): Handlers<Exchanges> {
  const rowsOf = (account: AccountState) =>
    notifier.inboxOf(account).channels.filter(({ admin_only }) => !admin_only || account.role === 'admin')

  const view = ({ account, profile }: Session): NotificationPrefs => ({
    kinds: rowsOf(account),
    email_available: mail.configured,
    timezone: notifier.inboxOf(account).timezone,
    push_devices: push.of(account).filter((each) => each.profile === profile).length,
  })

  return {
    '/me/notifications/prefs': {
      get: ({ session }) => view(session),
      put({ session, body: { kinds = [], timezone } }) {
        adultsOnly(session)
        if (timezone !== undefined && !isKnownTimeZone(timezone)) throw invalid({ '/timezone': 'invalid' })
        // All are checked before one is applied.
        const changes = kinds.map(({ kind, in_app, push, email }, i) => {
          const row = rowsOf(session.account).find((each) => each.kind === kind)
          // An administrator's kind looks unknown to others, because `rowsOf` has left it out. A
          // fault in the second entry is reported at `/kinds/1/kind`.
          if (!row) throw invalid({ [`/kinds/${i}/kind`]: 'invalid' })
          if (email && !emailChoices(row).includes(email)) throw invalid({ [`/kinds/${i}/email`]: 'invalid' })
          // Only kinds that already carry an `in_app` value let it be chosen.
          if (in_app !== undefined && row.in_app === undefined) throw invalid({ [`/kinds/${i}/in_app`]: 'invalid' })
          // `??` keeps the old value for what was not sent, while a sent false counts.
          return { row, in_app: in_app ?? row.in_app, push: push ?? row.push, email: email ?? row.email }
        })
        for (const { row, ...channels } of changes) Object.assign(row, channels)
        if (timezone) notifier.inboxOf(session.account).timezone = timezone
        return view(session)
      },
    },
    '/notifications/unsubscribe': {
      post({ body }) {
        const account = accountByEmail(notifier.addressOf(body.token) ?? '')
        if (!account) throw invalid({ '/token': 'invalid' })
        // Goes over all rows, not `rowsOf`, and leaves push and `in_app` alone.
        for (const row of notifier.inboxOf(account).channels) row.email = 'off'
      },
    },
  }
}
