/*
 * Serves an account's notifications: listing by page, counting the unread, marking as read and
 * dismissing. The records live in the notifier's inbox and are changed in place; this code adds
 * only two sets, for accounts that have their samples and for records that were dismissed.
 * Everything reads through `allOf`, so the samples are there whichever request comes first.
 */
import type { InboxExchanges } from '#notifications/exchanges.ts'
import type { NotificationRecord } from '#notifications/records.ts'
import type { AccountState } from '../accounts/state.ts'
import { absent, type Handlers } from '../handlers.ts'
import type { Household } from '../household.ts'
import { pageAmong } from '../library/pages.ts'
import { sampleNotifications } from './seed.ts'

export function inboxHandlers({ notifier, now }: Household): Handlers<InboxExchanges> {
  const started = now()
  const seeded = new WeakSet<AccountState>()
  // Dismissed records stay in the inbox and are only filtered out, so a cursor that points at one
  // still finds its place.
  const dismissed = new WeakSet<NotificationRecord>()
  const isListed = (item: NotificationRecord) => !dismissed.has(item)

  function allOf(account: AccountState) {
    const { items } = notifier.inboxOf(account)
    if (!seeded.has(account)) {
      seeded.add(account)
      // Added at the end because the list is newest first: what was delivered before the first
      // reading stays above the samples.
      items.push(...sampleNotifications(account, started))
    }
    return items
  }

  const itemsOf = (account: AccountState) => allOf(account).filter(isListed)
  const unread = (account: AccountState) => ({ unread_count: itemsOf(account).filter(({ read }) => !read).length })
  const find = (account: AccountState, id: string) => itemsOf(account).find((item) => item.id === id) ?? absent()

  return {
    '/me/notifications': {
      get: ({ session: { account }, query }) => ({
        ...pageAmong(allOf(account), isListed, query.number('limit') ?? 50, query.text('cursor')),
        ...unread(account),
      }),
    },
    '/me/notifications/unread-count': { get: ({ session }) => unread(session.account) },
    '/me/notifications/read': {
      post({ session: { account }, body }) {
        // All ids are looked up before the loop marks one, so an unknown id leaves every record as
        // it was.
        const marked = 'ids' in body ? body.ids.map((id) => find(account, id)) : itemsOf(account)
        for (const item of marked) item.read = true
        return unread(account)
      },
    },
    '/me/notifications/{notification_id}': {
      delete({ session: { account }, path }) {
        dismissed.add(find(account, path.notification_id))
      },
    },
  }
}
