import { connectivity } from '../app/connectivity.svelte.ts'
import { ApiError, isLost } from './errors.ts'
import { untilBack } from './held-up.ts'

/**
 * Sends a change and answers what the server says to it. When that is lost, `find` looks what has become of it: it
 * answers the same where it was done, nothing where it was not, and fails where nobody can tell. While the server is
 * away, that `waits` until it is back, unless others stand in line behind it.
 */
export async function settled<T>(send: () => Promise<T>, find: () => Promise<T | undefined>, waits = true): Promise<T> {
  const { recovered } = connectivity
  try {
    return await send()
  } catch (error) {
    if (!isLost(error)) throw error
    const found = await (waits ? untilBack(onceBack(find)) : find()).catch(() => {
      throw error
    })
    if (found !== undefined) return found
    error.lost = false
    // By now the server can be reached, and its own words would say that it cannot.
    if (connectivity.recovered === recovered) throw error
    throw new ApiError({ status: 0, code: error.code, messageKey: 'error.undone', cause: error, lost: false })
  }
}

async function onceBack<T>(find: () => Promise<T>): Promise<T> {
  try {
    return await find()
  } catch (error) {
    if (connectivity.online) throw error
  }
  await new Promise<void>((resolve) => {
    const stop = connectivity.onRecovery(() => {
      stop()
      resolve()
    })
  })
  return onceBack(find)
}

/** Whether a record says all of it; for what `find` has found. */
export const isSo = <T extends object>(record: T, so: Partial<T>): boolean =>
  Object.entries(so).every(([name, value]) => record[name as keyof T] === value)
