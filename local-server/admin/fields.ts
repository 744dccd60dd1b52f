import { type FieldRefusals, invalid } from '../handlers.ts'

type Why = FieldRefusals[string] | undefined

/** Why a value is no number from `min` to `max`; nothing when it is one. */
export function outOfRange(value: unknown, min: number, max: number): Why {
  if (typeof value !== 'number') return 'invalid'
  if (value < min) return { code: 'too_small', params: { min } }
  if (value > max) return { code: 'too_large', params: { max } }
}

export const notAmong = <T>(value: T, offered: readonly T[]): Why =>
  offered.includes(value) ? undefined : 'not_offered'

export const tooLong = (text: string | undefined, max: number): Why =>
  text && text.length > max ? { code: 'too_long', params: { max } } : undefined

/** Refuses the request when any of its fields has a reason against it. */
export function insistOn(reasons: Record<string, Why>): void {
  const refused = Object.entries(reasons).filter(([, why]) => why)
  if (refused.length > 0) throw invalid(Object.fromEntries(refused) as FieldRefusals)
}
