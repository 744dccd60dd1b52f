import type { HomeLayoutRow } from '../records.ts'

/** A copy with one element a step further; the same list when it cannot go there. */
export function moveRow<T>(rows: T[], index: number, step: -1 | 1): T[] {
  const target = index + step
  const row = rows[index]
  if (row === undefined || target < 0 || target >= rows.length) return rows
  const moved = rows.filter((_, i) => i !== index)
  moved.splice(target, 0, row)
  return moved
}

export const toggleHidden = (rows: readonly HomeLayoutRow[], index: number): HomeLayoutRow[] =>
  rows.map((row, i) => (i === index ? { ...row, hidden: !row.hidden } : row))
