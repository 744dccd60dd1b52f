interface Mark {
  watched: boolean
  /** Hands the outcome of the sending to everybody who waits for it. */
  settle: (outcome: Promise<void>) => void
  settled: Promise<void>
}

function createMark(watched: boolean): Mark {
  let settle: Mark['settle'] = () => {}
  const settled = new Promise<void>((resolve) => {
    settle = resolve
  })
  return { watched, settle, settled }
}

/**
 * Coalescing queue: sends watched marks one after another. Of the marks of a title that wait, only the last is sent,
 * and all of them share its outcome.
 */
export function watchedQueue(send: (id: string, watched: boolean) => Promise<void>) {
  const waiting = new Map<string, Mark>()
  let running = false

  async function run() {
    if (running) return
    running = true
    // Also walks through what is added on the way.
    for (const [id, { watched, settle, settled }] of waiting) {
      waiting.delete(id)
      settle(send(id, watched))
      await settled.catch(() => {})
    }
    running = false
  }

  return (id: string, watched: boolean): Promise<void> => {
    const mark = waiting.get(id) ?? createMark(watched)
    mark.watched = watched
    // Back to the end of the line.
    waiting.delete(id)
    waiting.set(id, mark)
    void run()
    return mark.settled
  }
}
