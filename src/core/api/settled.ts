import { isLost } from './errors.ts'

/**
 * Sends a change and answers what the server says to it. When that is lost, `find` looks what has become of it: it
 * answers the same where it was done, nothing where it was not, and fails where nobody can tell.
 */
export async function settled<T>(send: () => Promise<T>, find: () => Promise<T | undefined>): Promise<T> {
  try {
    return await send()
  } catch (error) {
    if (!isLost(error)) throw error
    const found = await find().catch(() => {
      throw error
    })
    if (found !== undefined) return found
    error.lost = false
    throw error
  }
}

/** Whether a record says all of it; for what `find` has found. */
export const isSo = <T extends object>(record: T, so: Partial<T>): boolean =>
  Object.entries(so).every(([name, value]) => record[name as keyof T] === value)
