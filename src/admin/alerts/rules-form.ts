/*
 * Converts alert rules between the server's numbers and the texts of a form. `rulesToForm` fills
 * the fields, `ruleProblem` judges each text against its range, and `formToRules` builds the body
 * to save. Free space changes its unit on the way, GiB in the form and bytes on the server, so its
 * field has another name on each side.
 */
import type { Message } from '#core/api/errors.ts'
import type { Locale } from '#core/i18n/format.ts'
import { decimalText, GIB, readDecimal } from '../amounts.ts'
import type { AlertRules } from './records.ts'

/**
 * A rule added to `AlertRules` becomes a field here, and the records below do not compile until
 * they cover it.
 */
export type AlertRuleField = Exclude<keyof AlertRules, 'free_space_bytes'> | 'free_space_gb'
export type AlertRulesForm = Record<AlertRuleField, string>

/** In the order shown; both bounds are allowed. */
const alertRuleRanges: Record<AlertRuleField, [min: number, max: number]> = {
  cpu_pct: [0, 100],
  gpu_pct: [0, 100],
  sustained_minutes: [1, 1440],
  clear_margin_pct: [0, 50],
  free_space_pct: [0, 100],
  free_space_gb: [0, 1_000_000],
  failed_jobs: [0, 1_000_000],
}

/**
 * Follows the order of the keys in `alertRuleRanges`, so moving a line there moves the field.
 */
export const alertRuleFields = Object.keys(alertRuleRanges) as AlertRuleField[]

export const alertRuleTexts: Record<AlertRuleField, [label: string, hint: string, unit: string]> = {
  cpu_pct: ['admin.alerts.field.cpu_pct', 'admin.alerts.hint.cpu_pct', 'admin.alerts.unit.pct'],
  gpu_pct: ['admin.alerts.field.gpu_pct', 'admin.alerts.hint.gpu_pct', 'admin.alerts.unit.pct'],
  sustained_minutes: [
    'admin.alerts.field.sustained_minutes',
    'admin.alerts.hint.sustained_minutes',
    'admin.alerts.unit.min',
  ],
  clear_margin_pct: [
    'admin.alerts.field.clear_margin_pct',
    'admin.alerts.hint.clear_margin_pct',
    'admin.alerts.unit.points',
  ],
  free_space_pct: ['admin.alerts.field.free_space_pct', 'admin.alerts.hint.free_space_pct', 'admin.alerts.unit.pct'],
  free_space_gb: ['admin.alerts.field.free_space_gb', 'admin.alerts.hint.free_space_gb', 'admin.alerts.unit.gb'],
  failed_jobs: ['admin.alerts.field.failed_jobs', 'admin.alerts.hint.failed_jobs', 'admin.alerts.unit.jobs'],
}

/** Under which the server reports a refused field. */
export const pointerOf = (field: AlertRuleField): string =>
  field === 'free_space_gb' ? '/free_space_bytes' : `/${field}`

/**
 * At most two fraction digits are kept: 1,000,000,000 bytes become 0.93 GiB.
 */
export const rulesToForm = (rules: AlertRules, locale: Locale): AlertRulesForm => ({
  cpu_pct: decimalText(rules.cpu_pct, 2, locale),
  gpu_pct: decimalText(rules.gpu_pct, 2, locale),
  sustained_minutes: String(rules.sustained_minutes),
  clear_margin_pct: decimalText(rules.clear_margin_pct, 2, locale),
  free_space_pct: decimalText(rules.free_space_pct, 2, locale),
  free_space_gb: decimalText(rules.free_space_bytes / GIB, 2, locale),
  failed_jobs: String(rules.failed_jobs),
})

/**
 * Expects texts that `ruleProblem` has passed; any other can put NaN into the result, which JSON
 * writes as null.
 */
export const formToRules = (form: AlertRulesForm): AlertRules => ({
  cpu_pct: readDecimal(form.cpu_pct),
  gpu_pct: readDecimal(form.gpu_pct),
  sustained_minutes: Math.round(readDecimal(form.sustained_minutes)),
  clear_margin_pct: readDecimal(form.clear_margin_pct),
  free_space_pct: readDecimal(form.free_space_pct),
  free_space_bytes: Math.round(readDecimal(form.free_space_gb) * GIB),
  failed_jobs: Math.round(readDecimal(form.failed_jobs)),
})

/** Why a text cannot be saved. The bounds hold for the number as typed, before it is rounded. */
export function ruleProblem(field: AlertRuleField, text: string): Message | undefined {
  const value = readDecimal(text)
  const [min, max] = alertRuleRanges[field]
  // Has to come before the bounds: NaN is neither below nor above them and would pass as a good
  // value.
  if (Number.isNaN(value)) return { key: text.trim() ? 'error.field.invalid' : 'error.field.required' }
  if (value < min) return { key: 'error.field.too_small', params: { min } }
  if (value > max) return { key: 'error.field.too_large', params: { max } }
}
