import { connectivity } from '../app/connectivity.svelte.ts'
import { type ApiError, networkError } from './errors.ts'

/**
 * What is read without a network waits for it, however long that takes. After a moment `tell` says so, as of a failure;
 * the answer still comes.
 */
export async function heldUp<T>(asked: Promise<T>, tell: (error: ApiError) => void): Promise<T> {
  const forget = connectivity.onCutOff(() => tell(networkError(undefined, undefined, false)))
  try {
    return await asked
  } finally {
    forget()
  }
}
