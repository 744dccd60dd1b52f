/**
 * Repeats a task by setting a new timer only after each run has ended, so runs never overlap.
 * Starting, refreshing and coming back into view all go through the same tick, which does nothing
 * while a run is open or the poller is stopped.
 */
export interface PollerOptions {
  run: () => Promise<unknown>
  intervalMs: number
  /** The longest wait after failures; eight periods unless given. */
  maxMs?: number
  visible?: () => boolean
}

export interface Poller {
  start(): void
  stop(): void
  refresh(): void
}

/** Polling with backoff: repeats a task while the page is visible, at growing intervals while it fails. */
export function createPoller({
  run,
  intervalMs,
  maxMs = 8 * intervalMs,
  visible = () => document.visibilityState !== 'hidden',
}: PollerOptions): Poller {
  let timer: ReturnType<typeof setTimeout> | undefined
  let running = false
  let started = false
  let failures = 0

  const schedule = () => {
    clearTimeout(timer)
    // With 30 seconds as the interval, two failures give 120; from three on it stays at the
    // default limit of 240.
    if (started && visible()) timer = setTimeout(tick, Math.min(maxMs, intervalMs * 2 ** failures))
  }
  const tick = async () => {
    // A refresh may come before the timer fires; clearing it keeps one timer at most.
    clearTimeout(timer)
    if (running || !started) return
    running = true
    try {
      await run()
      failures = 0
    } catch {
      failures++
    }
    running = false
    schedule()
  }
  // Hiding drops the timer but not an open run, whose end then sets none.
  const onVisibility = () => {
    if (visible()) void tick()
    else clearTimeout(timer)
  }

  return {
    start() {
      if (started) return
      started = true
      document.addEventListener('visibilitychange', onVisibility)
      if (visible()) void tick()
    },
    stop() {
      started = false
      document.removeEventListener('visibilitychange', onVisibility)
      clearTimeout(timer)
    },
    refresh: () => void tick(),
  }
}
