import { DEFAULT_DEADLINE_MS, withDeadline } from '../../plain/deadline.ts'

export interface Running {
  worker: Worker
  /** Settles when it has died; browsers have no event for that. */
  death: Promise<unknown>
}

/** Nothing where the browser cannot, or will not, start one. Its script begins with `announceLife`. */
export async function startWorker(create: () => Worker, signal?: AbortSignal): Promise<Running | undefined> {
  let worker: Worker | undefined
  try {
    const begun = create()
    worker = begun
    const life = await withDeadline(
      () =>
        new Promise<string>((resolve, reject) => {
          begun.onmessage = ({ data }) => resolve(data.life)
          begun.onerror = (event) => {
            // Or it would count as an error of the page, which goes on without it.
            event.preventDefault()
            reject(event)
          }
        }),
      DEFAULT_DEADLINE_MS,
      signal,
    )
    return { worker, death: navigator.locks.request(life, () => {}) }
  } catch {
    worker?.terminate()
    return
  }
}
