/** A copy with one row moved by that many places; the same array when there is nowhere to move it. */
export function moveRow<T>(rows: T[], index: number, by: number): T[] {
  const target = index + by
  if (Math.min(index, target) < 0 || Math.max(index, target) >= rows.length) return rows
  const moved = [...rows]
  moved.splice(target, 0, ...moved.splice(index, 1))
  return moved
}
