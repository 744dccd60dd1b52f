/** Repeats a task while the page is visible, and at once when it comes back into view. Answers how to stop. */
export function everyWhileVisible(run: () => void, ms: number, page: Document = document): () => void {
  let timer: ReturnType<typeof setInterval> | undefined

  const follow = () => {
    if (page.visibilityState === 'visible') timer ??= setInterval(run, ms)
    else {
      clearInterval(timer)
      timer = undefined
    }
  }
  const onChange = () => {
    if (page.visibilityState === 'visible') run()
    follow()
  }

  follow()
  page.addEventListener('visibilitychange', onChange)
  return () => {
    clearInterval(timer)
    page.removeEventListener('visibilitychange', onChange)
  }
}
