/*
 * Writes numbers, byte counts and times as text for the current locale. `formatters()` hands out a
 * set of functions that close over one locale and its unit labels, and keeps that set in `built`
 * until `i18n.locale` differs. A caller that holds on to a set across a change of language goes on
 * with the old locale, so ask for it again at each use.
 */
import {
  dateFormat,
  formatUnit,
  type Locale,
  numberFormat,
  relativeTimeFormat,
  type Unit,
  unitLabels,
} from '../i18n/format.ts'
import { i18n, translate } from '../i18n/i18n.svelte.ts'

type Time = Date | number
export type DateStyle = 'short' | 'medium' | 'long'

const dateStyles: Record<DateStyle, Intl.DateTimeFormatOptions> = {
  short: { day: 'numeric', month: 'numeric', year: '2-digit' },
  medium: { day: 'numeric', month: 'short', year: 'numeric' },
  long: { day: 'numeric', month: 'long', year: 'numeric' },
}
const timeStyle: Intl.DateTimeFormatOptions = { hour: 'numeric', minute: '2-digit' }

const sizeUnits = ['kilobyte', 'megabyte', 'gigabyte', 'terabyte'] as const satisfies Unit[]

/**
 * Lengths in seconds, the longest first, because `relative` takes the first one that fits. A month
 * counts as 30 days and a year as 365.
 */
const spans = [
  ['year', 31_536_000],
  ['month', 2_592_000],
  ['week', 604_800],
  ['day', 86_400],
  ['hour', 3600],
  ['minute', 60],
] as const

function createFormatters(locale: Locale) {
  const labels = unitLabels(translate)
  const date = (time: Time, style: DateStyle = 'medium') => dateFormat(locale, dateStyles[style]).format(time)

  return {
    number: (value: number, options?: Intl.NumberFormatOptions) => numberFormat(locale, options).format(value),

    /** Of a fraction: 0.42 is 42 %. */
    percent: (fraction: number) =>
      numberFormat(locale, { style: 'percent', maximumFractionDigits: 0 }).format(fraction),

    date,
    time: (time: Time) => dateFormat(locale, timeStyle).format(time),
    dateTime: (time: Time, style: DateStyle = 'medium') =>
      dateFormat(locale, { ...dateStyles[style], ...timeStyle }).format(time),

    size(bytes: number): string {
      let value = Math.max(0, bytes)
      if (value < 1000) return translate('unit.byte', { n: Math.round(value) })
      // One before the first unit, as the loop divides at least once: 1,500,000 bytes become 1500
      // at unit 0, then 1.5 at unit 1, megabytes. Beyond terabytes the value just keeps growing.
      let unit = -1
      do {
        value /= 1000
        unit++
      } while (value >= 1000 && unit < sizeUnits.length - 1)
      return formatUnit(locale, value, sizeUnits[unit] ?? 'terabyte', 'short', labels, value >= 100 ? 0 : 1)
    },

    /** How long something takes: "2h 14m", seconds only below a minute. */
    duration(seconds: number): string {
      const whole = Math.max(0, Math.round(seconds))
      if (whole < 60) return formatUnit(locale, whole, 'second', 'narrow', labels)
      // Rounded to minutes before it is split, so that 7199 seconds become 120 minutes and show as
      // two hours, not as one hour and 60 minutes.
      const minutes = Math.round(whole / 60)
      const parts: string[] = []
      if (minutes >= 60) parts.push(formatUnit(locale, Math.floor(minutes / 60), 'hour', 'narrow', labels))
      if (minutes % 60 > 0) parts.push(formatUnit(locale, minutes % 60, 'minute', 'narrow', labels))
      return parts.join(' ')
    },

    /** A place in a title: "1:02:05". */
    clock(seconds: number): string {
      // Rounded down, unlike in `duration`, so that no second shows before it is reached.
      const whole = Math.max(0, Math.floor(seconds))
      const fields = [Math.floor(whole / 60) % 60, whole % 60]
      if (whole >= 3600) fields.unshift(Math.floor(whole / 3600))
      return fields.map((field, i) => (i === 0 ? String(field) : String(field).padStart(2, '0'))).join(':')
    },

    relative(time: Time, now: Time = Date.now()): string {
      const format = relativeTimeFormat(locale)
      if (!format) return date(time)
      const seconds = (Number(time) - Number(now)) / 1000
      for (const [unit, length] of spans) {
        // Cuts towards zero: 90 minutes ago is -5400 seconds, takes the hour and gives -1. Less
        // than a minute either way falls through to zero seconds.
        if (length <= Math.abs(seconds)) return format.format(Math.trunc(seconds / length), unit)
      }
      return format.format(0, 'second')
    },
  }
}

export type Formatters = ReturnType<typeof createFormatters>

let built: { locale: Locale; set: Formatters } | undefined

/** Numbers, sizes and times as the current language writes them. */
export function formatters(): Formatters {
  const { locale } = i18n
  if (built?.locale !== locale) built = { locale, set: createFormatters(locale) }
  return built.set
}
