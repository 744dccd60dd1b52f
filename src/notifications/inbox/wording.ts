import { translate } from '#core/i18n/i18n.svelte.ts'
import { formatters } from '#core/ui/formatters.ts'
import type { NotificationView } from '../describe.ts'
import type { NotificationRecord } from '../records.ts'

const JUST_NOW_MS = 90_000

export function inWords(view: NotificationView): { title: string; body: string | undefined } {
  const params = view.params.service === 'orvan' ? { ...view.params, service: translate('app.name') } : view.params
  const title = translate(view.title, params)
  return {
    title: view.resolvedAlert ? translate('notifications.alert.resolved.title', { title }) : title,
    body: view.body && translate(view.body, params),
  }
}

/** A server whose clock is ahead tells of the future; that is "just now", too. */
export function age({ created_at }: NotificationRecord, now: number): string {
  const time = Date.parse(created_at)
  if (Number.isNaN(time)) return ''
  return now - time < JUST_NOW_MS ? translate('notifications.now') : formatters().relative(time, now)
}

/** Today's and the earlier ones under the keys of their headings; a group without items is left out. */
export function byDay(items: NotificationRecord[], now: number): { heading: string; items: NotificationRecord[] }[] {
  const midnight = new Date(now).setHours(0, 0, 0, 0)
  const isToday = ({ created_at }: NotificationRecord) => Date.parse(created_at) >= midnight
  return [
    { heading: 'notifications.today', items: items.filter(isToday) },
    { heading: 'notifications.earlier', items: items.filter((item) => !isToday(item)) },
  ].filter((group) => group.items.length > 0)
}
