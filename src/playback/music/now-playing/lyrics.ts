import { ApiError } from '#core/api/errors.ts'
import { musicApi } from '../api.ts'
import type { LyricsLine, TrackLyrics } from '../records.ts'

const KEPT = 24
const answers = new Map<string, TrackLyrics | null>()

/** Null for a track without any. What was answered once is not asked for again. */
export async function lyricsOf(itemId: string): Promise<TrackLyrics | null> {
  const known = answers.get(itemId)
  if (known !== undefined) return known
  const lyrics = await ask(itemId)
  answers.set(itemId, lyrics)
  const [oldest] = answers.keys()
  if (answers.size > KEPT && oldest) answers.delete(oldest)
  return lyrics
}

async function ask(itemId: string): Promise<TrackLyrics | null> {
  try {
    return await musicApi().lyrics(itemId)
  } catch (error) {
    if (error instanceof ApiError && error.status === 404) return null
    throw error
  }
}

/** The line that is sung at a position; -1 before the first one and without times. */
export function lineAt(lines: readonly LyricsLine[], position: number): number {
  let found = -1
  for (let low = 0, high = lines.length - 1; low <= high; ) {
    const middle = (low + high) >> 1
    const start = lines[middle]?.start_s
    if (start === undefined) return -1
    if (start <= position) {
      found = middle
      low = middle + 1
    } else high = middle - 1
  }
  return found
}
