/*
 * Keeps an inbox for each account and delivers notifications into it and by mail. `notify`
 * resolves the recipients and calls `deliver` for each; `deliver` looks up the account's row for
 * the kind and then lists, mails, does both or neither. `inboxOf` hands out the live object, which
 * the inbox and preference handlers change directly.
 */
import { readFileSync } from 'node:fs'
import { kindLabelKey, type NotificationKind } from '#notifications/kinds.ts'
import type { NotificationKindPrefs, NotificationRecord } from '#notifications/records.ts'
import { randomId, randomToken } from '../accounts/secrets.ts'
import type { AccountState } from '../accounts/state.ts'
import type { Mailbox } from '../mailbox.ts'
import { firstChannels } from './channels.ts'

type Payload = NotificationRecord['payload']

/** What the server keeps for one account. */
export interface Inbox {
  /** Newest first. */
  items: NotificationRecord[]
  channels: NotificationKindPrefs[]
  timezone: string
}

/** Tells an account, several, or all administrators, by the channels that each has chosen for the kind. */
export type Notify = (to: AccountState | AccountState[] | 'admins', kind: NotificationKind, payload?: Payload) => void

export type Notifier = ReturnType<typeof createNotifier>

const texts: Record<string, string> = JSON.parse(
  readFileSync(new URL('../../src/catalogues/notifications/en.json', import.meta.url), 'utf8'),
)

/**
 * `{ country: 'PT' }` becomes `country: PT`; values that are not strings are written as JSON.
 */
const listFacts = (payload: Payload) =>
  Object.entries(payload)
    .map(([name, value]) => `${name}: ${typeof value === 'string' ? value : JSON.stringify(value)}`)
    .join(' · ')

export function createNotifier(now: () => number, accounts: Map<string, AccountState>, mail: Mailbox) {
  const inboxes = new WeakMap<AccountState, Inbox>()
  // Address -> the token of the link below its mails.
  const tokens = new Map<string, string>()

  // Creates the inbox on first use and stores it, so later callers share the same arrays.
  // `firstChannels` builds new rows each time, which keeps one account's choices out of another's.
  function inboxOf(account: AccountState): Inbox {
    const inbox = inboxes.get(account) ?? { items: [], channels: firstChannels(), timezone: '' }
    inboxes.set(account, inbox)
    return inbox
  }

  function sendMail(to: string, subject: string, text: string): void {
    // One token per address, kept for good, so the links in older mails go on working.
    const token = tokens.get(to) ?? randomToken()
    tokens.set(to, token)
    if (mail.configured) mail.send({ to, subject, text, token, path: `/unsubscribe?t=${token}` })
  }

  function deliver(account: AccountState, kind: string, payload: Payload): void {
    const { items, channels } = inboxOf(account)
    const chosen = channels.find((row) => row.kind === kind)
    // Only an explicit false hides it: most kinds have no `in_app` value, and a kind without a row
    // is listed too.
    if (chosen?.in_app !== false) {
      items.unshift({ id: randomId(), kind, payload, read: false, created_at: new Date(now()).toISOString() })
    }
    if (chosen?.email === 'immediate') sendMail(account.email, texts[kindLabelKey(kind)] ?? kind, listFacts(payload))
  }

  const notify: Notify = (to, kind, payload = {}) => {
    // Administrators are picked at the time of the call. `flat` turns a single account and an
    // array into the same form.
    const recipients = to === 'admins' ? [...accounts.values()].filter(({ role }) => role === 'admin') : [to].flat()
    for (const account of recipients) deliver(account, kind, payload)
  }

  return {
    notify,
    deliver,
    inboxOf,
    sendMail,
    addressOf: (token: string) => [...tokens].find(([, each]) => each === token)?.[0],
  }
}
