import type { Message } from '#core/api/errors.ts'
import { ensureServerTexts, errorMessage } from '#core/api/present.ts'

/** The cleanup's own refusals are worded by the server's catalogue. */
export async function wordFailure(error: unknown): Promise<Message> {
  await ensureServerTexts()
  return errorMessage(error)
}
