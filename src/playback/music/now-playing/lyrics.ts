import { ApiError } from '#core/api/errors.ts'
import { musicApi } from '../api.ts'
import type { LyricsLine, TrackLyrics } from '../records.ts'

export type LyricsAnswer = { state: 'ready'; lyrics: TrackLyrics } | { state: 'none' } | { state: 'failed' }

const KEPT = 24
const answers = new Map<string, LyricsAnswer>()

/** What was answered once is not asked for again, but for failures. */
export async function lyricsOf(itemId: string): Promise<LyricsAnswer> {
  const known = answers.get(itemId)
  if (known) return known
  const answer = await ask(itemId)
  if (answer.state === 'failed') return answer
  answers.set(itemId, answer)
  const [oldest] = answers.keys()
  if (answers.size > KEPT && oldest) answers.delete(oldest)
  return answer
}

async function ask(itemId: string): Promise<LyricsAnswer> {
  try {
    return { state: 'ready', lyrics: await musicApi().lyrics(itemId) }
  } catch (error) {
    return { state: error instanceof ApiError && error.status === 404 ? 'none' : 'failed' }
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
