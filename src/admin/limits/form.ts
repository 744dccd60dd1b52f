/*
 * Converts limits between the server's numbers and the texts of the form, and works out the
 * previews of refusals. `toLimitsForm` fills every field, so the code after it needs no checks for
 * absent entries, and `limitsBody` goes the other way. Typed numbers pass through `parseWhole`,
 * whose -1 each caller treats in its own way: kept in the body, the minimum for a step, 0 in a
 * preview.
 */
import { formatMessage, type Locale } from '#core/i18n/format.ts'
import { limitFields, limitRanges, messageKinds, refusalKinds, refusalLangs, unitOf } from './fields.ts'
import type { LimitField, LimitMessageKind, LimitsBody, ServerLimits } from './records.ts'

export interface LimitsForm {
  values: Record<LimitField, string>
  messages: Record<LimitMessageKind, Record<Locale, string>>
}

const tableOf = <Key extends string, Value>(keys: readonly Key[], valueAt: (key: Key) => Value) =>
  Object.fromEntries(keys.map((key) => [key, valueAt(key)])) as Record<Key, Value>

/** Rounded up, so that a small limit never shows as 0, which is none. */
export const inUnits = (field: LimitField, value = 0): number => Math.ceil(value / unitOf(field))

export const toLimitsForm = ({ values, messages }: LimitsBody): LimitsForm => ({
  values: tableOf(limitFields, (field) => String(inUnits(field, values[field]))),
  messages: tableOf(messageKinds, (kind) => tableOf(refusalLangs, (lang) => messages[kind]?.[lang] ?? '')),
})

export const defaultsForm = ({ defaults }: ServerLimits): LimitsForm => toLimitsForm({ values: defaults, messages: {} })

/** -1 for what is no number: the server refuses it and names the field. */
export function parseWhole(text: string): number {
  // `Number('')` would be 0, which means no limit, so an empty text is made NaN first.
  const value = Number(text.trim() || Number.NaN)
  return Number.isFinite(value) ? Math.round(value) : -1
}

export function stepLimit(field: LimitField, text: string, delta: number): string {
  const { min, max } = limitRanges[field]
  const value = parseWhole(text)
  // The step comes before the clamp, so 64 plus 1 stays at 64 where that is the maximum.
  return String(Math.min(max, Math.max(min, (value < 0 ? min : value) + delta)))
}

export function limitsBody(form: LimitsForm): LimitsBody {
  const values = tableOf(limitFields, (field) => {
    const value = parseWhole(form.values[field])
    // A negative number goes out unscaled, so that -1 arrives as -1.
    return value < 0 ? value : value * unitOf(field)
  })
  const messages: LimitsBody['messages'] = {}
  for (const kind of messageKinds) {
    for (const lang of refusalLangs) {
      const text = form.messages[kind][lang].trim()
      // A kind gets an entry only once it has a text. The spread keeps the language that was added
      // before.
      if (text) messages[kind] = { ...messages[kind], [lang]: text }
    }
  }
  return { values, messages }
}

/** The number that a viewer would be told. */
export function previewLimit(form: LimitsForm, kind: LimitMessageKind, derived: number): number {
  const limit = Math.max(0, parseWhole(form.values[refusalKinds[kind].field]))
  // Transcodes alone have a derived number: a typed 0 with 6 derived slots previews as 6.
  return kind === 'transcodes' && limit === 0 ? derived : limit
}

/** Nothing when the text cannot be read. */
export function formatRefusal(text: string, lang: Locale, limit: number): string | undefined {
  // A half-typed placeholder such as `{limit` makes the formatter throw, which is ordinary while
  // somebody writes.
  try {
    return formatMessage(text, lang, { limit })
  } catch {
    return undefined
  }
}
