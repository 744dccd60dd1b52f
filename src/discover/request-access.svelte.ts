import { createSubscriber } from 'svelte/reactivity'
import { connectivity } from '#core/app/connectivity.svelte.ts'
import { Kept, viewer } from '#core/app/viewer.svelte.ts'
import { hub } from '#core/hub/hub.svelte.ts'
import { everyWhileVisible } from '#core/plain/every-while-visible.ts'
import type { RequestAccess } from './records.ts'
import { requestsApi } from './requests/api.ts'
import { requestPollMs } from './watch-requests.ts'

/** What the current profile may request. Whoever shows a request control reads it anew. */
class AccessStore {
  #kept = new Kept<{ access: RequestAccess | undefined; failed?: boolean }>()
  #reading: { done: Promise<void>; isCurrent: () => boolean } | undefined

  /** After a failed answer it is asked again while any controls are shown. */
  #shown = createSubscriber(() => {
    const again = () => void (this.#kept.value?.failed && this.load())
    const stops = [hub.onHello(again), connectivity.onRecovery(again), everyWhileVisible(again, requestPollMs)]
    return () => {
      for (const stop of stops) stop()
    }
  })

  /** Absent until a reading has succeeded. One that fails later takes nothing from under the finger. */
  get value(): RequestAccess | undefined {
    this.#shown()
    return this.#kept.value?.access
  }

  /** A first reading has ended, whatever came of it. */
  get known(): boolean {
    return this.#kept.value !== undefined
  }

  /** Never fails; callers meanwhile share one request. */
  load(): Promise<void> {
    if (this.#reading?.isCurrent()) return this.#reading.done
    const answer = requestsApi()
      .access()
      .then(
        (access) => ({ access }),
        () => ({ access: this.#kept.value?.access, failed: true }),
      )
    const reading = {
      done: this.#kept.take(answer).finally(() => {
        if (this.#reading === reading) this.#reading = undefined
      }),
      isCurrent: viewer.asking(),
    }
    this.#reading = reading
    return reading.done
  }
}

export const requestAccess = new AccessStore()
