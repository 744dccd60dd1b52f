const BACKOFF_MIN_MS = 1000
const BACKOFF_MAX_MS = 300_000

/** Exponential backoff per key: twice as long after every failure. */
export class KeyedBackoff {
  #failures = new Map<string, { count: number; until: number }>()

  /** Milliseconds until the next try; 0 for now. */
  wait(key: string): number {
    return Math.max(0, (this.#failures.get(key)?.until ?? 0) - Date.now())
  }
  fail(key: string): void {
    const count = (this.#failures.get(key)?.count ?? 0) + 1
    this.#failures.set(key, { count, until: Date.now() + Math.min(BACKOFF_MAX_MS, BACKOFF_MIN_MS * 2 ** (count - 1)) })
  }
  succeed(key: string): void {
    this.#failures.delete(key)
  }
  reset(): void {
    this.#failures.clear()
  }
}
