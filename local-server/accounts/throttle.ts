import { refuse } from '../handlers.ts'

export interface Throttle {
  /** Seconds until the next try is taken; 0 when it may come now. */
  wait(key: string): number
  /** Refuses with 429 while the key has to wait. */
  check(key: string): void
  failed(key: string): void
  succeeded(key: string): void
}

/** Counts wrong tries per key; after `tries` of them the key has to wait. */
export function createThrottle(now: () => number, tries: number, pause_s: number): Throttle {
  const wrong = new Map<string, { count: number; until: number }>()
  const throttle: Throttle = {
    wait(key) {
      const until = wrong.get(key)?.until ?? 0
      return Math.max(0, Math.ceil((until - now()) / 1000))
    },
    check(key) {
      const retry_after_s = throttle.wait(key)
      if (retry_after_s > 0) throw refuse(429, 'rate_limited', { params: { retry_after_s } })
    },
    failed(key) {
      const count = (wrong.get(key)?.count ?? 0) + 1
      const locked = count >= tries
      wrong.set(key, { count: locked ? 0 : count, until: locked ? now() + pause_s * 1000 : 0 })
    },
    succeeded: (key) => void wrong.delete(key),
  }
  return throttle
}
