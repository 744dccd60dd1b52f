import { onTestFinished, vi } from 'vitest'
import { Listeners } from '#core/plain/listeners.ts'
import { FocusManager } from '#core/tv/manager.ts'
import { h, listen } from './dom.ts'
import { keyHandler, registerElement } from './focus.ts'
import type { ScreenHost } from './host.ts'
import { LiteI18n } from './i18n.ts'
import { callServer } from './server/calls.ts'

export const ROOT = 'https://media.example'

export interface Asked {
  /** Below the API's root, with its query. */
  path: string
  body: Record<string, unknown> | undefined
}

/** Records are sent as JSON. The body is there at once, so that a fake clock need not wait for it. */
function answerOf(given: unknown): Response {
  const [status, body] = typeof given === 'number' ? [given, {}] : Array.isArray(given) ? given : [200, given]
  const text = typeof body === 'string' ? body : JSON.stringify(body ?? {})
  const headers = new Headers({ 'Content-Type': text.startsWith('<') ? 'text/html' : 'application/json' })
  const answer = { status, ok: status < 300, headers, text: async () => text, json: async () => JSON.parse(text) }
  return Object.assign(answer, { clone: () => answer }) as unknown as Response
}

/** Stands in for the server: `answer` gives a record, a status, or both as a pair. Answers what was asked so far. */
export function serve(answer: (asked: Asked) => unknown): Asked[] {
  const log: Asked[] = []
  vi.stubGlobal('fetch', async (address: string, { body }: RequestInit) => {
    const asked = { path: address.slice(`${ROOT}/api/v1`.length), body: body ? JSON.parse(String(body)) : undefined }
    log.push(asked)
    return answerOf(await answer(asked))
  })
  return log
}

export const never = () => new Promise<never>(() => {})

/** Answers how to let time pass. */
export function fakeClock(): (ms?: number) => Promise<unknown> {
  vi.useFakeTimers()
  onTestFinished(() => void vi.useRealTimers())
  return (ms = 0) => vi.advanceTimersByTimeAsync(ms)
}

export function remote(): FocusManager {
  const focus = new FocusManager()
  onTestFinished(listen(window, 'keydown', keyHandler(focus)))
  return focus
}

/** Stands in for the rail. */
export function railLink(focus: FocusManager): HTMLElement {
  const link = document.body.appendChild(h('a', { href: '#', style: 'position: fixed; top: 0; left: 0' }, 'Rail'))
  registerElement(focus, link, 'nav', 'nav:home')
  onTestFinished(() => link.remove())
  return link
}

export function press(...keys: string[]): void {
  for (const key of keys) {
    document.activeElement?.dispatchEvent(new KeyboardEvent('keydown', { key, bubbles: true, cancelable: true }))
  }
}

/** A main region as the shell leaves it for a module, and its host. */
export function shellFor(overrides: Partial<ScreenHost> = {}) {
  const main = document.body.appendChild(h('main', {}, h('h1'), h('div', { class: 'chip' })))
  onTestFinished(() => main.remove())
  const focus = remote()
  const stopped = new Listeners<[Promise<void>]>()
  const host: ScreenHost = {
    root: ROOT,
    focus,
    enter: true,
    t: new LiteI18n().t,
    href: (path) => path,
    go: vi.fn(),
    call: (name, ...given) => callServer(ROOT, name, ...given),
    confirmLoss: async () => false,
    register: (element, id) => registerElement(focus, element, 'main', id),
    play: vi.fn(async () => undefined),
    onStopped: stopped.add,
    imageGrant: () => undefined,
    ...overrides,
  }
  return { main, host, stopPlayback: (saved: Promise<void>) => stopped.call(saved) }
}
