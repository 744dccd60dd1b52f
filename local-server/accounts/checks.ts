import { type FieldRefusals, invalid, refuse } from '../handlers.ts'
import type { Household } from '../household.ts'
import type { Session } from './state.ts'

const SHORTEST_PASSWORD = 8

/** Each answers the refused field, or nothing. */
export const checkPassword = (field: string, password: unknown): FieldRefusals =>
  typeof password === 'string' && password.length >= SHORTEST_PASSWORD
    ? {}
    : { [field]: { code: 'too_short', params: { min: SHORTEST_PASSWORD } } }

export const checkName = (field: string, name: unknown, longest = 40): FieldRefusals => {
  const length = typeof name === 'string' ? [...name.trim()].length : 0
  if (length === 0) return { [field]: 'required' }
  return length > longest ? { [field]: { code: 'too_long', params: { max: longest } } } : {}
}

export const checkEmail = (field: string, email: unknown): FieldRefusals =>
  typeof email === 'string' && /^[^\s@]+@[^\s@]+\.[^\s@]+$/.test(email.trim()) ? {} : { [field]: 'invalid' }

/** An address that somebody may sign up with. */
export const checkNewEmail = (field: string, email: unknown, { accountByEmail }: Household): FieldRefusals => {
  const refused = checkEmail(field, email)
  return !refused[field] && accountByEmail(String(email)) ? { [field]: 'taken' } : refused
}

/** Refuses the request when any field was refused. */
export function insist(...checks: FieldRefusals[]): void {
  const fields = Object.assign({}, ...checks) as FieldRefusals
  if (Object.keys(fields).length > 0) throw invalid(fields)
}

/** A child who picked up the device must not change the account. */
export function adultsOnly({ profile }: Session): void {
  if (profile?.kids) throw refuse(403, 'kids_restricted')
}
