import type { CursorPage } from '../api/records.ts'

interface Identified {
  id: string
}

const unknownTo = <T extends Identified>(list: readonly T[], page: readonly T[]): T[] => {
  const known = new Set(list.map(({ id }) => id))
  return page.filter(({ id }) => !known.has(id))
}

/** Pages overlap when the listing changed between them. */
export const appendNewById = <T extends Identified>(list: readonly T[], page: readonly T[]): T[] => [
  ...list,
  ...unknownTo(list, page),
]

export const withNextPage = <T extends Identified>(shown: CursorPage<T>, page: CursorPage<T>): CursorPage<T> => ({
  ...page,
  items: appendNewById(shown.items, page.items),
})

/** Takes a fresh first page into a longer list: what is new comes first, what is known is updated in its place. */
export function mergeFreshPage<T extends Identified>(list: readonly T[], page: readonly T[]): T[] {
  const fresh = new Map(page.map((entry) => [entry.id, entry]))
  return [...unknownTo(list, page), ...list.map((entry) => fresh.get(entry.id) ?? entry)]
}
