/**
 * Mutex, or serial queue: runs tasks one after another. One that fails does not stop the next. `soFar` ends with those
 * asked for by then.
 */
export function createChain() {
  let last: Promise<unknown> = Promise.resolve()
  const inTurn = <T>(task: () => Promise<T> | T): Promise<T> => {
    const run = last.then(task)
    last = run.catch(() => {})
    return run
  }
  return Object.assign(inTurn, { soFar: () => last })
}
