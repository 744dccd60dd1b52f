/**
 * Turns an alert into message keys and rounded numbers for its text. Kinds outside this list get
 * the keys for an unknown alert.
 */
export const alertKinds = ['free_space', 'cpu_saturated', 'gpu_saturated', 'jobs_failing'] as const

export type AlertKind = (typeof alertKinds)[number]
export type AlertState = 'firing' | 'resolved'

const isKnown = (kind: string) => alertKinds.some((known) => known === kind)

export const alertTitleKey = (kind: string): string => `notifications.alert.${isKnown(kind) ? kind : 'unknown'}`

export function alertBodyKey(kind: string, state: AlertState, reason?: string): string {
  // These two reasons replace the text of the kind, even an unknown one, but only once the alert
  // is resolved.
  if (state === 'resolved' && (reason === 'restart' || reason === 'no_reading')) {
    return `notifications.alert.resolved.${reason}`
  }
  return isKnown(kind) ? `notifications.alert.${kind}.${state}` : 'notifications.alert.unknown.body'
}

/**
 * 12.345 becomes 12.3, and 0.05 becomes 0.1.
 */
const tenths = (value: number) => Math.round(value * 10) / 10

export const alertParams = (subject: string, value: number, threshold: number) => ({
  subject,
  value: tenths(value),
  threshold: tenths(threshold),
})
