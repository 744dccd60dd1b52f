import { connectivity } from '../app/connectivity.svelte.ts'
import { type ApiError, networkError } from './errors.ts'

const PATIENCE_MS = 2000

/**
 * What is read without a network waits for it, however long that takes. After a while `tell` says so, as of a failure;
 * the answer still comes.
 */
export async function heldUp<T>(asked: Promise<T>, tell: (error: ApiError) => void): Promise<T> {
  const timer = setInterval(() => {
    if (!connectivity.offline) return
    clearInterval(timer)
    tell(networkError(undefined, undefined, false))
  }, PATIENCE_MS)
  try {
    return await asked
  } finally {
    clearInterval(timer)
  }
}
