/*
 * Puts the tracks of an album in order, shuffles them, and works out their labels and total
 * runtime. A missing disc number counts as disc 1 when sorting and counting discs, but a label
 * leaves it out.
 */
import type { LibraryItem } from '../records.ts'

const discOf = ({ disc_number = 1 }: LibraryItem) => disc_number

/** In the order of the album. */
export const sortTracks = (tracks: LibraryItem[]): LibraryItem[] =>
  [...tracks].sort((a, b) => discOf(a) - discOf(b) || (a.track_number ?? 0) - (b.track_number ?? 0))

/** Never in the order given, which would look as if nothing had happened. */
export function shuffleTracks<T>(list: readonly T[], random = Math.random): T[] {
  const shuffled = [...list]
  // Fisher–Yates from the end: j may equal i, which leaves an item in place.
  for (let i = shuffled.length - 1; i > 0; i--) {
    const j = Math.floor(random() * (i + 1))
    ;[shuffled[i], shuffled[j]] = [shuffled[j] as T, shuffled[i] as T]
  }
  const [first, ...rest] = shuffled
  // A single item or an empty list has no other order and is returned as it is. Items are compared
  // by identity, so a list of equal values counts as unchanged and is rotated.
  const unchanged = rest.length > 0 && shuffled.every((each, i) => each === list[i])
  return unchanged ? [...rest, first as T] : shuffled
}

export const hasSeveralDiscs = (tracks: LibraryItem[]): boolean => new Set(tracks.map(discOf)).size > 1

export const totalRuntime = (tracks: LibraryItem[]): number =>
  tracks.reduce((sum, { runtime_s = 0 }) => sum + runtime_s, 0)

/** "2.5" is track 5 of disc 2. */
export function trackNumberLabel({ disc_number, track_number }: LibraryItem, severalDiscs: boolean): string {
  // A missing track number gives an empty string, so on disc 2 the label is "2.".
  const number = String(track_number ?? '')
  return severalDiscs && disc_number !== undefined ? `${disc_number}.${number}` : number
}
