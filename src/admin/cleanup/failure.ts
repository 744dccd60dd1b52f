import { ApiError, type Message } from '#core/api/errors.ts'
import { ensureServerTexts, errorMessage } from '#core/api/present.ts'

/** The server did not answer, or only a proxy in front of it did: it may have done what was asked all the same. */
export const mayHaveGoneAhead = (error: unknown): boolean =>
  error instanceof ApiError && (error.status === 0 || (error.status >= 500 && error.code === 'unexpected_response'))

/** The list on show is no longer true: the request may have gone ahead, or somebody else was faster. */
export const outdatesList = (error: unknown): boolean =>
  mayHaveGoneAhead(error) || (error instanceof ApiError && [404, 409].includes(error.status))

/** The cleanup's own refusals are worded by the server's catalogue. */
export async function wordFailure(error: unknown): Promise<Message> {
  await ensureServerTexts()
  return errorMessage(error)
}
