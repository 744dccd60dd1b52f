import { notificationOf, openNotification } from './push.ts'
import type { WorkerScope } from './scope.ts'
import { type Build, createShellCache } from './shell-cache.ts'

/** Written in by the build. */
declare const __BUILD__: Build

const worker = globalThis as unknown as WorkerScope
const { registration, clients } = worker
const shell = createShellCache(new URL('./', registration.scope).href, __BUILD__)

worker.addEventListener('install', (event) => {
  const first = !registration.active
  // Later versions wait until the user agrees or every page of the old one is gone.
  event.waitUntil(shell.install().then(() => (first ? worker.skipWaiting() : undefined)))
  // Browsers drop what a page sends as it goes, `keepalive` or not, when that still waits for the worker.
  void event.addRoutes?.({ condition: { urlPattern: 'api/*' }, source: 'network' })
})

worker.addEventListener('activate', (event) => {
  event.waitUntil(shell.dropOlder().then(() => clients.claim()))
})

worker.addEventListener('message', (event) => {
  if ((event.data as { type?: unknown } | null)?.type === 'skip-waiting') event.waitUntil(worker.skipWaiting())
})

worker.addEventListener('fetch', (event) => {
  const answer = shell.respond(event.request, (work) => event.waitUntil(work))
  if (answer) event.respondWith(answer)
})

worker.addEventListener('push', (event) => {
  let payload: unknown
  try {
    payload = event.data?.json()
  } catch {
    // Then the notification only says that there is one.
  }
  const { title, options } = notificationOf(payload, [...(navigator.languages ?? []), navigator.language])
  event.waitUntil(registration.showNotification(title, options))
})

worker.addEventListener('notificationclick', (event) => {
  event.notification.close()
  event.waitUntil(openNotification(worker, event.notification.data))
})

worker.addEventListener('pushsubscriptionchange', (event) => {
  const tell = async () => {
    const pages = await clients.matchAll({ type: 'window', includeUncontrolled: true })
    for (const page of pages) page.postMessage('orvan:push-resync')
  }
  event.waitUntil(tell())
})
