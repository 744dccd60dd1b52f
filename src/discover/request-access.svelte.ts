import { createSubscriber } from 'svelte/reactivity'
import { connectivity } from '#core/app/connectivity.svelte.ts'
import { hub } from '#core/hub/hub.svelte.ts'
import { everyWhileVisible } from '#core/plain/every-while-visible.ts'
import type { RequestAccess } from './records.ts'
import { requestsApi } from './requests/api.ts'
import { requestPollMs } from './watch-requests.ts'

/** What the current profile may request. Whoever shows a request control reads it anew. */
class AccessStore {
  #value = $state.raw<RequestAccess>()
  #failed = false
  #reading: Promise<void> | undefined

  /** One failed answer must not take the controls away for good: while any are shown, it is asked again. */
  #shown = createSubscriber(() => {
    const again = () => void (this.#failed && this.load())
    const stops = [hub.onHello(again), connectivity.onRecovery(again), everyWhileVisible(again, requestPollMs)]
    return () => {
      for (const stop of stops) stop()
    }
  })

  /** Absent before the first reading and after one that failed. */
  get value(): RequestAccess | undefined {
    this.#shown()
    return this.#value
  }

  /** Never fails; callers meanwhile share one request. */
  load(): Promise<void> {
    this.#reading ??= requestsApi()
      .access()
      .catch(() => undefined)
      .then((access) => {
        this.#value = access
        this.#failed = access === undefined
        this.#reading = undefined
      })
    return this.#reading
  }
}

export const requestAccess = new AccessStore()
