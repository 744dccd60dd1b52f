import { sleep } from '../plain/sleep.ts'
import { probeFetch } from './server.ts'

export const RETRY_DELAYS_MS = [500, 1500, 4000]

/** A server that is starting or too busy is asked again a few times; the last answer stands. */
export async function probeWithRetries(path: string, delays: readonly number[] = RETRY_DELAYS_MS): Promise<Response> {
  for (let attempt = 0; ; attempt++) {
    const answer = await probeFetch(path)
    const busy = answer.status === 429 || (answer.status >= 500 && answer.status !== 501)
    const delay = delays[attempt]
    if (!busy || delay === undefined) return answer
    await sleep(delay)
  }
}
