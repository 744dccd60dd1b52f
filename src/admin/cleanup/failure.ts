import { ApiError, hasNoAnswer, type Message } from '#core/api/errors.ts'
import { ensureServerTexts, errorMessage } from '#core/api/present.ts'

/** The list on show is no longer true: the request may have gone ahead, or somebody else was faster. */
export const outdatesList = (error: unknown): boolean =>
  hasNoAnswer(error) || (error instanceof ApiError && [404, 409].includes(error.status))

/** The cleanup's own refusals are worded by the server's catalogue. */
export async function wordFailure(error: unknown): Promise<Message> {
  await ensureServerTexts()
  return errorMessage(error)
}
