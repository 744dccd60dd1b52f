import { beforeEach, onTestFinished } from 'vitest'
import { cleanup } from 'vitest-browser-svelte'
import { allAnswered } from './traffic.ts'

/*
 * Whatever a test starts has to end with it: a listener or an interval that nobody takes away goes on in the page, and
 * the next one that is started works twice as fast.
 */

/** What runs, with the place that started it. */
const running = new Map<unknown, string>()
let lasting = false

/** Runs what the application starts once for as long as the page stands. */
export function forGood(start: () => void): void {
  lasting = true
  start()
  lasting = false
}

/** The first line of the project's own that led here. What a module starts as it is loaded is there for good, too. */
function note(what: string, key: unknown = Symbol(what)): unknown {
  const frames = new Error().stack?.split('\n').slice(3) ?? []
  const own = frames.find((frame) => frame.includes('/src/') && !frame.includes('node_modules'))
  if (own && !lasting && !/:\d+:1\)?$/.test(own)) running.set(key, `${what} ${own.trim()}`)
  return key
}

const { setInterval: start, clearInterval: stop } = window
window.setInterval = ((...args: Parameters<typeof start>) => note('an interval', start(...args))) as typeof start
window.clearInterval = (timer) => {
  running.delete(timer)
  stop(timer)
}

const isCapture = (options?: boolean | EventListenerOptions) =>
  typeof options === 'object' ? options.capture === true : options === true

for (const target of [window, document] as EventTarget[]) {
  const { addEventListener: add, removeEventListener: remove } = target
  const known = new Map<unknown, Map<string, unknown>>()
  target.addEventListener = (type, listener, options) => {
    add.call(target, type, listener, options)
    // Svelte listens once for all forms.
    const ends = type === 'reset' || (typeof options === 'object' && (options.once || options.signal))
    const own = known.get(listener) ?? new Map()
    known.set(listener, own)
    const key = `${type} ${isCapture(options)}`
    if (!ends && !own.has(key)) own.set(key, note(`a listener to ${type}`))
  }
  target.removeEventListener = (type, listener, options) => {
    remove.call(target, type, listener, options)
    const own = known.get(listener)
    const key = `${type} ${isCapture(options)}`
    running.delete(own?.get(key))
    own?.delete(key)
  }
}

beforeEach(() => {
  const before = new Set(running.keys())
  // The first to ask is the last to run, after all that the test itself takes away.
  onTestFinished(async () => {
    await cleanup()
    await allAnswered()
    const left = [...running].filter(([each]) => !before.has(each)).map(([, where]) => where)
    if (left.length > 0) throw new Error(`left running:\n${left.join('\n')}`)
  })
})
