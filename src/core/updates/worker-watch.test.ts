/*
 * Plays the life of a service worker with plain event targets, since `watchWorker` needs only
 * their events and the `controller`, `installing` and `waiting` fields. `page` builds a container
 * and a registration, and its `install` and `takeOver` fire events in the order a browser would.
 * The tests then count the calls of `ready` and of the action given to `apply`.
 */
import { expect, it, vi } from 'vitest'
import { watchWorker } from './worker-watch.ts'

class FakeWorker extends EventTarget {
  state = 'installing'
  postMessage = vi.fn()
  become(state: string) {
    this.state = state
    this.dispatchEvent(new Event('statechange'))
  }
}

/** A page that the given worker controls, or that none does yet. */
function page(controller: FakeWorker | null = new FakeWorker()) {
  const container = Object.assign(new EventTarget(), { controller })
  const registration = Object.assign(new EventTarget(), {
    installing: null as FakeWorker | null,
    waiting: null as FakeWorker | null,
  })
  const ready = vi.fn()
  return {
    registration,
    ready,
    watch: () =>
      watchWorker(
        container as unknown as ServiceWorkerContainer,
        registration as unknown as ServiceWorkerRegistration,
        ready,
      ),
    // The fields change before each event, because the watcher reads `installing` on `updatefound`
    // and expects a waiting worker afterwards.
    install() {
      const worker = new FakeWorker()
      registration.installing = worker
      registration.dispatchEvent(new Event('updatefound'))
      registration.installing = null
      registration.waiting = worker
      worker.become('installed')
      return worker
    },
    takeOver(worker = new FakeWorker()) {
      container.controller = worker
      container.dispatchEvent(new Event('controllerchange'))
    },
  }
}

it('says nothing of the first worker ever', () => {
  const { ready, watch, install, takeOver } = page(null)
  watch()
  // Nothing controls the page while the worker installs, and the later takeover is ignored because
  // the page started without a controller.
  takeOver(install())
  expect(ready).not.toHaveBeenCalled()
})

it('tells of a version that waits, that arrives, and that another tab has put in charge', () => {
  const { registration, ready, watch, install, takeOver } = page()
  registration.waiting = new FakeWorker()
  watch()
  // A version that was waiting before the watch began fires no event any more, so it is reported
  // at once.
  expect(ready).toHaveBeenCalledTimes(1)
  install()
  expect(ready).toHaveBeenCalledTimes(2)
  takeOver()
  expect(ready).toHaveBeenCalledTimes(3)
})

it('acts only once the new version is in charge, and does not take that for news', () => {
  const { ready, watch, install, takeOver } = page()
  const { apply } = watch()
  const reload = vi.fn()
  const worker = install()
  apply(reload)
  expect(worker.postMessage).toHaveBeenCalledWith({ type: 'skip-waiting' })
  expect(reload).not.toHaveBeenCalled()
  takeOver(worker)
  // The same `controllerchange` runs the action and is kept from `ready`, whose one call came from
  // the installation.
  expect(reload).toHaveBeenCalledOnce()
  expect(ready).toHaveBeenCalledOnce()
})

it('acts at once when no version waits', () => {
  const reload = vi.fn()
  page().watch().apply(reload)
  expect(reload).toHaveBeenCalledOnce()
})
