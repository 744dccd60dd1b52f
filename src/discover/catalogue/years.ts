/** A year is named `1994`, a decade `1990s`. */

const FIRST_DECADE = 1950

/**
 * Counts both ends: from 1970 to 1950 by 10 gives 20 / 10 + 1 = 3 numbers. If `first` lies below
 * `last` by a step or more, the length is zero or negative and the list is empty.
 */
const downTo = (first: number, last: number, step: number): number[] =>
  Array.from({ length: Math.floor((first - last) / step) + 1 }, (_, i) => first - i * step)

export const decadesFrom = (year: number): string[] =>
  downTo(year - (year % 10), FIRST_DECADE, 10).map((start) => `${start}s`)

/** Newest first, and none after the current `year`. */
export function yearsOfDecade(key: string, year: number): string[] {
  if (!/^(19|20)\d0s$/.test(key)) return []
  const start = Number.parseInt(key, 10)
  return downTo(Math.min(start + 9, year), start, 1).map(String)
}

export const decadeOfYear = (key: string): string | undefined =>
  /^(19|20)\d\d$/.test(key) ? `${key.slice(0, 3)}0s` : undefined

/**
 * Takes any century, unlike `yearsOfDecade`, which accepts only 19 and 20.
 */
export const decadeStart = (key: string): string | undefined => (/^\d{3}0s$/.test(key) ? key.slice(0, 4) : undefined)
