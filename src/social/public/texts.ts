import { ApiError, type Message } from '#core/api/errors.ts'
import { messageOr } from '#core/api/present.ts'
import { factsLine } from '#core/plain/facts-line.ts'
import type { GuestWatchItem } from './records.ts'

const FAILED = 'social.guest.failed'

/** What a guest is told when watching or saving did not work. */
export function guestFailure(error: unknown): Message {
  if (!(error instanceof ApiError)) return { key: FAILED }
  if (error.status === 404) return { key: 'social.public.dead.title' }
  return messageOr(error.messageKey, FAILED, error.params)
}

/** "1×3 · The Ferry" */
export const episodeLabel = ({ name, season, episode }: GuestWatchItem): string =>
  factsLine(season !== undefined && episode !== undefined && `${season}×${episode}`, name)
