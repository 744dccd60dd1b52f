import { connectivity } from '../app/connectivity.svelte.ts'
import { Listeners } from '../plain/listeners.ts'
import { type ApiError, networkError } from './errors.ts'

const PATIENCE_MS = 2000
const waits = new Listeners()

/** Called when something has waited for the server for longer than a moment; answers how to stop. */
export const onWait = waits.add

/** What waits until the server is back. */
export async function untilBack<T>(awaited: Promise<T>): Promise<T> {
  const timer = setTimeout(() => waits.call(), connectivity.unreachable ? 0 : PATIENCE_MS)
  try {
    return await awaited
  } finally {
    clearTimeout(timer)
  }
}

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
