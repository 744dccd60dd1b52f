import type { ChannelChange, EmailDelivery, NotificationKindPrefs, NotificationPrefs, PrefsChange } from '../records.ts'

export const emailChoices = ({ digestible }: NotificationKindPrefs): EmailDelivery[] =>
  digestible ? ['off', 'immediate', 'digest'] : ['off', 'immediate']

export const browserTimeZone = (): string => new Intl.DateTimeFormat().resolvedOptions().timeZone ?? ''

export function isKnownTimeZone(timeZone: string): boolean {
  try {
    return timeZone !== '' && !!new Intl.DateTimeFormat('en', { timeZone })
  } catch {
    return false
  }
}

/** A digest needs a morning to be sent in, so the first one brings the browser's zone along. */
export function prefsChange(prefs: NotificationPrefs, kind: string, change: ChannelChange): PrefsChange {
  const timezone = change.email === 'digest' && !prefs.timezone && browserTimeZone()
  return { kinds: [{ kind, ...change }], ...(timezone && { timezone }) }
}
