import { type Locale, numberFormat } from '#core/i18n/format.ts'

/** Sizes are typed in these, even where the label says "GB"; shown sizes are decimal. */
export const GIB = 2 ** 30

export const usedPercent = (used: number, total: number): number =>
  total > 0 ? Math.min(100, Math.max(0, (used / total) * 100)) : 0

/** A typed number, with a point or a comma; NaN for anything else, the empty text too. */
export const readDecimal = (text: string): number => Number(text.trim().replace(',', '.') || Number.NaN)

/** A number for a field, as the language writes it: at most so many fraction digits, no trailing zeros. */
export const decimalText = (value: number, digits: number, locale: Locale): string =>
  numberFormat(locale, { maximumFractionDigits: digits, useGrouping: false }).format(value)
