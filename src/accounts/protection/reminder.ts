import { local } from '#core/plain/storage.ts'

const REMINDER_INTERVAL_MS = 7 * 24 * 3_600_000

/** For browsers that keep nothing: the reminder then rests as long as the page lives. */
const shown = new Map<string, number>()

const storageKey = (accountId: string) => `orvan.protection.reminder.${accountId}`

/** Whether the account may be reminded again. A showing in the future means that the clock was wrong. */
export function reminderDue(accountId: string, now = Date.now()): boolean {
  const stored = Number(local.get(storageKey(accountId)))
  const last = Math.max(shown.get(accountId) ?? 0, Number.isFinite(stored) ? stored : 0)
  return last === 0 || last > now || now - last >= REMINDER_INTERVAL_MS
}

export function markReminderShown(accountId: string, now = Date.now()): void {
  shown.set(accountId, now)
  local.set(storageKey(accountId), String(now))
}
