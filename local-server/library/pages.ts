import type { CursorPage } from '#core/api/records.ts'

/** For a list whose entries leave it as they are dealt with: `all` still has them, so a cursor keeps its place. */
export function pageAmong<T extends { id: string }>(
  all: T[],
  isListed: (entry: T) => boolean,
  limit: number,
  cursor?: string,
): CursorPage<T> {
  const rest = all.slice(all.findIndex(({ id }) => id === cursor) + 1).filter(isListed)
  const items = rest.slice(0, limit)
  return { items, ...(rest.length > limit && { next_cursor: items.at(-1)?.id }) }
}

/**
 * One page of a list. A cursor names the last entry sent and its place, so that a list which changed in the
 * meantime goes on where it was.
 */
export function page<T>(list: T[], keyOf: (entry: T) => string, limit: number, cursor?: string): CursorPage<T> {
  let start = 0
  if (cursor) {
    const [, place = '0', key] = /^(\d+)\.(.*)$/s.exec(Buffer.from(cursor, 'base64url').toString()) ?? []
    const found = list.findIndex((entry) => keyOf(entry) === key)
    start = found < 0 ? Number(place) : found + 1
  }
  const items = list.slice(start, start + limit)
  const end = start + items.length
  const last = items.at(-1)
  if (!last || end >= list.length) return { items }
  return { items, next_cursor: Buffer.from(`${end}.${keyOf(last)}`).toString('base64url') }
}
