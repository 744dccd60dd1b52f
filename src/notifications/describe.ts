/*
 * Turns a stored notification into what the screen shows: message keys, their parameters, a tone
 * and a link. The kind picks a describer from a table, and most describers start from the usual
 * shape and change what differs. Payload fields are of unknown type, so texts and numbers pass
 * through small readers that replace a wrong type with a neutral value. Nothing is translated
 * here.
 */
import { formatters } from '#core/ui/formatters.ts'
import { itemPath } from '#core/ui/text.ts'
import { notificationPath } from '#core/updates/worker/notification-path.ts'
import { type AlertState, alertBodyKey, alertParams, alertTitleKey } from './alerts.ts'
import { isNotificationKind, type NotificationKind, updateBlockRules } from './kinds.ts'
import type { NotificationRecord } from './records.ts'

export type NotificationTone = 'info' | 'warn' | 'bad'

/** A notification as the screen shows it; `title` and `body` are message keys. */
export interface NotificationView {
  title: string
  /**
   * Absent where the title says it all, as for an update that has started.
   */
  body?: string | undefined
  params: Record<string, string | number>
  tone: NotificationTone
  href?: string | undefined
  resolvedAlert: boolean
}

type Payload = NotificationRecord['payload']
type Description = Omit<NotificationView, 'resolvedAlert'>
/**
 * The kind is handed in too, so that one describer can serve several kinds.
 */
type Describer = (payload: Payload, kind: NotificationKind) => Description

const text = (value: unknown) => (typeof value === 'string' ? value : '')
const number = (value: unknown) => (typeof value === 'number' ? value : 0)
/**
 * For values that a sentence cannot do without: an empty text also becomes a question mark.
 */
const orUnknown = (value: unknown) => text(value) || '?'

/**
 * Takes a plain name or a record that holds one: 'Tom' and { name: 'Tom' } both give Tom, and
 * anything else an empty text.
 */
const requesterName = (requester: unknown) =>
  text(requester && typeof requester === 'object' && 'name' in requester ? requester.name : requester)

/** What most kinds are like: texts named after the kind, and the place that a push leads to as well. */
const usual = (kind: string, tone: NotificationTone, params: Description['params'], body = 'body'): Description => ({
  title: `notifications.${kind}`,
  body: `notifications.${kind}.${body}`,
  params,
  tone,
  href: notificationPath(kind),
})

/**
 * A device of 5 is not text, so the sentence without a device name is chosen.
 */
const signIn: Describer = ({ device, ip }, kind) =>
  text(device)
    ? usual(kind, 'warn', { device: text(device), ip: orUnknown(ip) })
    : usual(kind, 'warn', { ip: orUnknown(ip) }, 'body_unnamed')

/**
 * The table fixes the state, and the payload supplies the rest. Numbers that are missing count as
 * 0.
 */
const alert =
  (state: AlertState): Describer =>
  ({ alert_kind, reason, subject, value, threshold }, kind) => ({
    title: alertTitleKey(text(alert_kind)),
    body: alertBodyKey(text(alert_kind), state, text(reason)),
    params: alertParams(text(subject), number(value), number(threshold)),
    tone: state === 'firing' ? 'bad' : 'info',
    href: notificationPath(kind),
  })

const update: Describer = ({ service, version, reason, rule, detail, blocked }, kind) => {
  const params = {
    service: text(service),
    version: text(version),
    reason: text(reason),
    rule: text(rule),
    detail: text(detail),
  }
  const title = `notifications.${kind}`
  const href = notificationPath(kind)
  // Only a real true counts. With the text 'true' the update is shown as an ordinary one.
  if (kind === 'update.available' && blocked === true) {
    // A rule that is not listed, such as new_rule, falls back to the unknown text, so no key is
    // built from an unchecked value.
    const body = `notifications.update.blocked.${updateBlockRules.find((known) => known === rule) ?? 'unknown'}`
    return { title: `${title}.blocked.title`, body, params, tone: 'warn', href }
  }
  // Of the kinds left here, only a rollback has a body, and only when a reason is given.
  if (kind !== 'update.rolled_back') return { title, params, tone: 'info', href }
  return { title, body: params.reason ? `${title}.reason` : undefined, params, tone: 'bad', href }
}

/**
 * The payload has a kind of its own, that of the title, renamed to keep it apart from the kind of
 * the notification.
 */
const leavingSoon: Describer = ({ item_id, kind: of, title, delete_at }, kind) => {
  // A missing date or one like 'soon' parses to NaN and is shown as a question mark.
  const time = Date.parse(text(delete_at))
  const id = text(item_id)
  // The link comes after the spread to override the usual one, even with undefined when there is
  // no id. An episode gets the film path.
  return {
    ...usual(kind, 'warn', { title: orUnknown(title), date: Number.isNaN(time) ? '?' : formatters().date(time) }),
    href: id ? itemPath({ kind: of === 'series' || of === 'album' ? of : 'film', id }) : undefined,
  }
}

/**
 * The record type demands an entry for each kind, so a new kind does not compile without one.
 * Where an entry spreads the usual shape, its own link has to come last; undefined there removes
 * the link.
 */
const describers: Record<NotificationKind, Describer> = {
  'signin.new_country': ({ country }, kind) => usual(kind, 'warn', { country: text(country) }),
  'signin.mailed_link': signIn,
  'signin.new_device': signIn,
  'account.email_change_reported': ({ reported_email, current_email }, kind) => ({
    ...usual(kind, 'bad', { reported: orUnknown(reported_email), current: orUnknown(current_email) }),
    href: '/sharing',
  }),
  'account.passkeys_stale': ({ old_host, new_host }, kind) => ({
    ...usual(kind, 'warn', { old: orUnknown(old_host), new: orUnknown(new_host) }),
    href: '/settings/account',
  }),
  'server.address_changed': ({ old_origin, new_origin, passkey_accounts }, kind) => {
    // Three accounts choose the passkeys text, while 0 or a missing count chooses the plain body.
    const params = { old: orUnknown(old_origin), new: orUnknown(new_origin), count: number(passkey_accounts) }
    return { ...usual(kind, 'warn', params, params.count ? 'passkeys' : 'body'), href: '/admin?tab=signin' }
  },
  'alert.firing': alert('firing'),
  'alert.resolved': alert('resolved'),
  'compat.warning': ({ service, observed, needed }, kind) =>
    usual(kind, 'warn', { service: text(service), version: text(observed), needed: text(needed) || '—' }),
  'update.drain_waiting': ({ service, version }, kind) =>
    usual(kind, 'warn', { service: text(service), version: text(version) }),
  'update.available': update,
  'update.started': update,
  'update.finished': update,
  'update.rolled_back': update,
  'request.pending': ({ requester, title }, kind) =>
    usual(kind, 'warn', { requester: requesterName(requester), title: text(title) }),
  'request.approved': ({ title }, kind) => usual(kind, 'info', { title: text(title) }),
  'request.declined': ({ title, reason }, kind) =>
    usual(kind, 'warn', { title: text(title), reason: text(reason) }, text(reason) ? 'body' : 'noreason'),
  'request.available': ({ title, kind: of, ref }, kind) =>
    of === 'album'
      ? usual(kind, 'info', { title: text(title) }, 'album')
      : { ...usual(kind, 'info', { title: text(title) }), href: notificationPath(kind, ref) },
  'request.failed': ({ title }, kind) => usual(kind, 'bad', { title: text(title) }),
  'download.file_ready': ({ download_id }, kind) => ({
    title: 'notifications.fileReady.title',
    body: 'notifications.fileReady.body',
    params: {},
    tone: 'info',
    href: notificationPath(kind, download_id),
  }),
  'guest.first_play': ({ title }, kind) => ({ ...usual(kind, 'info', { title: text(title) }), href: undefined }),
  'guest.pin_locked': ({ title }, kind) => ({ ...usual(kind, 'bad', { title: text(title) }), href: undefined }),
  'recommendation.received': ({ from, title, note, item_id }, kind) => {
    const params = { from: orUnknown(from), title: orUnknown(title), note: text(note) }
    const id = text(item_id)
    // An empty id spreads nothing, which leaves the usual link in place.
    return {
      ...usual(kind, 'info', params, params.note ? 'note' : 'bare'),
      // The page of a film moves on to the right one when the title is of another kind.
      ...(id && { href: itemPath({ kind: 'film', id }) }),
    }
  },
  'cleanup.leaving_soon': leavingSoon,
}

/**
 * A kind that this code does not know still gets a general title, without body or link. For known
 * kinds a null payload is replaced by an empty one, since the describers take it apart at once.
 */
export function describe({ kind, payload }: NotificationRecord): NotificationView {
  if (!isNotificationKind(kind)) {
    return { title: 'notifications.unknown', params: {}, tone: 'info', resolvedAlert: false }
  }
  return { ...describers[kind](payload ?? {}, kind), resolvedAlert: kind === 'alert.resolved' }
}
