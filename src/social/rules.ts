import type { ListVisibility, TitleList } from './records.ts'

export const visibilityOptions = (kids: boolean): ListVisibility[] =>
  kids ? ['private'] : ['private', 'users', 'public']

export const visibilityLabelKeys: Record<ListVisibility, string> = {
  private: 'social.lists.visibility.private',
  users: 'social.lists.visibility.users',
  public: 'social.lists.visibility.public',
}

/** Another person's list can only be read. */
export const isFriendList = (list: TitleList): boolean => list.owner !== undefined

export const progressFraction = (position: number, duration: number | undefined): number =>
  duration && duration > 0 ? Math.min(1, Math.max(0, position / duration)) : 0

/** The first of each key: two rows with one key cannot be drawn. */
export function withoutRepeats<T>(rows: readonly T[], key: (row: T) => string): T[] {
  const seen = new Set<string>()
  return rows.filter((row) => seen.size < seen.add(key(row)).size)
}
