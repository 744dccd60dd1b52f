const FIRST_MS = 1000
const MOST_MS = 30_000

/**
 * Polling with backoff, until the answer is yes; a failure is none. The first time is at once, or after a delay.
 * Answers how to stop.
 */
export function keepAsking(ask: () => Promise<boolean>, delay = 0): () => void {
  let timer: ReturnType<typeof setTimeout> | undefined
  let isOver = false
  const askIn = async (ms: number) => {
    if ((await ask().catch(() => false)) || isOver) return
    timer = setTimeout(askIn, ms, Math.min(2 * ms, MOST_MS))
  }
  if (delay > 0) timer = setTimeout(askIn, delay, delay)
  else void askIn(FIRST_MS)
  return () => {
    isOver = true
    clearTimeout(timer)
  }
}
