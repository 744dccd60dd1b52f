import { ApiError } from '#core/api/errors.ts'

/** Why the console stands still: the server answered 401, or 403. */
export type AdminHalt = 'unauthorized' | 'forbidden'

/** Halts the console when the failure calls for it, and says whether it did. */
export type NoteAuth = (error: unknown) => boolean

const halts: Record<number, AdminHalt> = { 401: 'unauthorized', 403: 'forbidden' }

export const haltOf = (error: unknown): AdminHalt | undefined =>
  error instanceof ApiError ? halts[error.status] : undefined
