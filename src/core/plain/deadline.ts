/** One limit for API calls, lazy loads, images and the hub's greeting. */
export const DEFAULT_DEADLINE_MS = 10_000

export class DeadlineError extends Error {
  override name = 'DeadlineError'
  constructor(ms: number) {
    super(`no answer within ${ms} ms`)
  }
}

/** Restarts the clock with that many milliseconds; without a number it stops the clock. */
export type Rearm = (ms?: number) => void

/**
 * Runs a task with a time limit. The task's signal aborts when the limit passes or the caller
 * aborts; tasks that ignore the signal are bounded all the same.
 */
export function withDeadline<T>(
  task: (signal: AbortSignal, rearm: Rearm) => Promise<T> | T,
  ms: number = DEFAULT_DEADLINE_MS,
  signal?: AbortSignal | null,
): Promise<T> {
  return new Promise<T>((resolve, reject) => {
    const own = new AbortController()
    let timer: ReturnType<typeof setTimeout> | undefined
    let settled = false

    const end = () => {
      settled = true
      clearTimeout(timer)
      signal?.removeEventListener('abort', onAbort)
    }
    const fail = (reason: unknown) => {
      if (settled) return
      end()
      reject(reason)
      own.abort(reason)
    }
    const onAbort = () => fail(signal?.reason)
    const rearm: Rearm = (next) => {
      clearTimeout(timer)
      if (!settled && next !== undefined) timer = setTimeout(() => fail(new DeadlineError(next)), next)
    }

    if (signal?.aborted) return onAbort()
    signal?.addEventListener('abort', onAbort)
    rearm(ms)
    Promise.resolve()
      .then(() => task(own.signal, rearm))
      .then(
        (value) => {
          if (settled) return
          end()
          resolve(value)
        },
        (error) => {
          if (settled) return
          end()
          reject(error)
        },
      )
  })
}
