/** What the worker uses of its global scope, which the page's type library does not know. */
export interface WorkerScope {
  registration: ServiceWorkerRegistration
  clients: {
    claim(): Promise<void>
    matchAll(options: { type: 'window'; includeUncontrolled: boolean }): Promise<WindowClient[]>
    openWindow(address: string): Promise<unknown>
  }
  skipWaiting(): Promise<void>
  addEventListener<Name extends keyof WorkerEvents>(name: Name, listener: (event: WorkerEvents[Name]) => void): void
}

export interface WindowClient {
  readonly url: string
  focus(): Promise<WindowClient>
  navigate?(address: string): Promise<unknown>
  postMessage(message: unknown): void
}

interface Extendable {
  /** Keeps the worker alive until the work is done. */
  waitUntil(work: Promise<unknown>): void
}

interface WorkerEvents {
  install: Extendable & {
    /** Requests that never wake the worker; not in every browser. */
    addRoutes?(rule: { condition: { urlPattern: string }; source: 'network' }): Promise<void>
  }
  activate: Extendable
  message: Extendable & { data: unknown }
  fetch: Extendable & { request: Request; respondWith(answer: Promise<Response>): void }
  push: Extendable & { data: { json(): unknown } | null }
  notificationclick: Extendable & { notification: Notification }
  pushsubscriptionchange: Extendable
}
