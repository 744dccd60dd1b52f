import { sleep } from '#core/plain/sleep.ts'

const TICK_MS = 100

/** Looks again and again until there is an answer; nothing when the time runs out first. */
export async function waitFor<T>(check: () => T | undefined, limitMs: number): Promise<T | undefined> {
  const end = performance.now() + limitMs
  for (;;) {
    const answer = check()
    if (answer !== undefined || performance.now() >= end) return answer
    await sleep(TICK_MS)
  }
}
