import type { RequestAccess } from './records.ts'
import { requestsApi } from './requests/api.ts'

/** What the current profile may request. Whoever shows a request control reads it anew. */
class AccessStore {
  /** Absent before the first reading and after one that failed. */
  value = $state.raw<RequestAccess>()
  #reading: Promise<void> | undefined

  /** Never fails; callers meanwhile share one request. */
  load(): Promise<void> {
    this.#reading ??= requestsApi()
      .access()
      .catch(() => undefined)
      .then((access) => {
        this.value = access
        this.#reading = undefined
      })
    return this.#reading
  }
}

export const requestAccess = new AccessStore()
