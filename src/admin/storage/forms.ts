import type { Locale } from '#core/i18n/format.ts'
import { decimalText, GIB, readDecimal } from '../amounts.ts'
import type { LocationBody, RetentionBody } from './records.ts'

export interface LocationForm {
  path: string
  /** In GiB; empty for no cap. */
  cap: string
}

/** For the server to refuse, with its own words. */
const UNREADABLE = -1

export const locationForm = ({ path, cap_bytes }: LocationBody, locale: Locale): LocationForm => ({
  path,
  cap: cap_bytes === undefined ? '' : decimalText(cap_bytes / GIB, 1, locale),
})

/** The form may have been filled in either language. */
const capChanged = (form: LocationForm, saved: LocationBody) =>
  form.cap.trim().replace(',', '.') !== locationForm(saved, 'en').cap

function capBytes(text: string): number | undefined {
  if (text.trim() === '') return
  const gib = readDecimal(text)
  return Number.isFinite(gib) ? Math.round(gib * GIB) : UNREADABLE
}

/** The form shows the cap rounded, so one that was not touched goes back as it is stored. */
export function locationBody(form: LocationForm, saved: LocationBody): LocationBody {
  const cap_bytes = capChanged(form, saved) ? capBytes(form.cap) : saved.cap_bytes
  return { path: form.path.trim(), ...(cap_bytes !== undefined && { cap_bytes }) }
}

export function retentionBody(text: string): RetentionBody {
  const days = Number(text)
  return { offline_unused_days: Number.isFinite(days) ? Math.round(days) : null }
}
