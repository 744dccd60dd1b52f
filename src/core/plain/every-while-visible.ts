/**
 * Polling: repeats a task while the page is visible, and at once when it comes back into view. A turn is skipped while
 * the last one is not over: without a network it would wait like that one, and all would go out together. Answers how to
 * stop.
 */
export function everyWhileVisible(run: () => unknown, ms: number, page: Document = document): () => void {
  let timer: ReturnType<typeof setInterval> | undefined
  let underWay: unknown

  const turn = async () => {
    if (underWay) return
    underWay = run()
    try {
      await underWay
    } finally {
      underWay = undefined
    }
  }
  const follow = (change?: Event) => {
    clearInterval(timer)
    if (page.visibilityState !== 'visible') return
    timer = setInterval(turn, ms)
    if (change) void turn()
  }

  follow()
  page.addEventListener('visibilitychange', follow)
  return () => {
    clearInterval(timer)
    page.removeEventListener('visibilitychange', follow)
  }
}
