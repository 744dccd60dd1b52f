import { sleep } from '../plain/sleep.ts'
import { connectivity } from './connectivity.svelte.ts'
import { probeFetch, unreachableError } from './server.ts'

export const RETRY_DELAYS_MS = [500, 1500, 4000]

/** Fails as soon as the server is known to be lost, long before the deadline of an answer that will not come. */
async function unlessLost<T>(pending: Promise<T>): Promise<T> {
  let forget = () => {}
  const loss = new Promise<never>((_, reject) => {
    const fail = () => reject(unreachableError())
    if (connectivity.unreachable) fail()
    else forget = connectivity.onUnreachable(fail)
  })
  return Promise.race([pending, loss]).finally(forget)
}

/** A server that is starting or too busy is asked again a few times; the last answer stands. */
export async function probeWithRetries(path: string, delays: readonly number[] = RETRY_DELAYS_MS): Promise<Response> {
  for (let attempt = 0; ; attempt++) {
    const answer = await unlessLost(probeFetch(path))
    const busy = answer.status === 429 || (answer.status >= 500 && answer.status !== 501)
    const delay = delays[attempt]
    if (!busy || delay === undefined) return answer
    await sleep(delay)
  }
}
