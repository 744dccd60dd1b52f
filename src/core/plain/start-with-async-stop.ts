type Stop = () => void

/**
 * Starts a service that answers its stop function later. The stop answered here works at once:
 * called before the service has started, it stops it on arrival.
 */
export function startWithAsyncStop(start: () => Promise<Stop | undefined>): Stop {
  let stopped = false
  let stop: Stop | undefined
  start().then(
    (arrived) => {
      if (stopped) arrived?.()
      else stop = arrived
    },
    (error) => console.error('service', error),
  )
  return () => {
    stopped = true
    stop?.()
    stop = undefined
  }
}
