export interface WorkerWatch {
  /** Lets a waiting version take over and runs the action once it has; at once when none waits. */
  apply(action: () => void): void
}

/** Tells when another version of the background worker stands ready or was put in charge by another tab. */
export function watchWorker(
  container: ServiceWorkerContainer,
  registration: ServiceWorkerRegistration,
  onReady: () => void,
): WorkerWatch {
  const controlled = container.controller !== null
  let applying = false

  const report = () => {
    // The first version ever takes over by itself.
    if (container.controller) onReady()
  }
  const follow = (worker: ServiceWorker | null) => {
    worker?.addEventListener('statechange', () => {
      if (worker.state === 'installed') report()
    })
  }
  registration.addEventListener('updatefound', () => follow(registration.installing))
  container.addEventListener('controllerchange', () => {
    if (controlled && !applying) report()
  })
  follow(registration.installing)
  if (registration.waiting) report()

  return {
    apply(action) {
      const { waiting } = registration
      if (!waiting) return action()
      applying = true
      container.addEventListener('controllerchange', action, { once: true })
      waiting.postMessage({ type: 'skip-waiting' })
    },
  }
}
