/*
 * Flips one row's hidden flag in a copy; an unknown index changes nothing.
 */
import type { HomeLayoutRow } from '../records.ts'

export const toggleHidden = (rows: readonly HomeLayoutRow[], index: number): HomeLayoutRow[] =>
  rows.map((row, i) => (i === index ? { ...row, hidden: !row.hidden } : row))
