/*
 * Runs the shell cache against the browser's own Cache Storage, with `fetch` and `Cache.addAll`
 * replaced so that the table `served` plays the server. Before a test the build `one` is
 * installed; the test then changes `served` and looks at the text that came back, the paths in
 * `asked` or what the cache holds. A renewed copy is stored apart from the answer, so those
 * promises gather in `work` and are awaited before the copy is looked at.
 */
import { afterEach, beforeEach, describe, expect, it, vi } from 'vitest'
import { createShellCache } from './shell-cache.ts'

const scope = `${location.origin}/media/`
const at = (path: string) => new URL(path, scope).href
const files = ['assets/app-1.js', 'assets/app-1.css', 'lite/lite.js']

/** What the server has, by path below the scope. */
let served: Record<string, () => Response | Promise<Response>>
let asked: string[]
let work: Promise<unknown>[]

const keepAlive = (each: Promise<unknown>) => void work.push(each)
const open = (version = 'one') => createShellCache(scope, { version, files })
const ask = async (path: string, shell = open()) => (await shell.respond(new Request(at(path)), keepAlive))?.text()
/**
 * Reads the cache by its name, past the shell, and so tells a stored copy from an answer that came
 * over the network.
 */
const kept = async (path: string) => (await (await caches.open('orvan-shell-one')).match(at(path)))?.text()

beforeEach(async () => {
  served = Object.fromEntries(['', ...files].map((path) => [path, () => new Response(`served ${path}`)]))
  work = []
  vi.stubGlobal('fetch', async (input: string | Request) => {
    const path = new Request(input).url.slice(scope.length)
    asked.push(path)
    return served[path.split('?')[0] as string]?.() ?? new Response('', { status: 404 })
  })
  // The browser fetches what it adds by itself.
  vi.spyOn(Cache.prototype, 'addAll').mockImplementation(async function (this: Cache, all) {
    for (const each of all) {
      const answer = await fetch(each as Request)
      // The real `addAll` also rejects with a TypeError on such an answer, and `install` counts on
      // that to fail.
      if (!answer.ok) throw new TypeError('not ok')
      await this.put(each as Request, answer)
    }
  })
  // `install` goes through the stub, which pushes to this list, so it has to exist before and is
  // emptied again after.
  asked = []
  await open().install()
  asked = []
})
afterEach(async () => {
  vi.useRealTimers()
  for (const name of await caches.keys()) await caches.delete(name)
})

describe('a new version', () => {
  it('is installed whole or not at all', async () => {
    delete served['assets/app-1.css']
    await expect(open('two').install()).rejects.toThrow()
    // The page is fetched before the files, so this run ends at the 503 and does not get as far as
    // the missing stylesheet.
    served[''] = () => new Response('', { status: 503 })
    await expect(open('two').install()).rejects.toThrow('503')
  })

  it('drops the files of older ones, and nothing else', async () => {
    // This name lacks the prefix `orvan-shell-` by which `dropOlder` picks. The older version that
    // has to go is `one`, from the set-up.
    await caches.open('orvan-offline-parts')
    const shell = open('two')
    await shell.install()
    await shell.dropOlder()
    expect(await caches.keys()).toEqual(['orvan-offline-parts', 'orvan-shell-two'])
  })
})

it('leaves alone what it does not keep', () => {
  const respond = (address: string, init?: RequestInit) => open().respond(new Request(address, init), keepAlive)
  expect(respond(at('assets/other.js'))).toBeUndefined()
  expect(respond(at('api/v1/me'))).toBeUndefined()
  expect(respond(at('assets/app-1.js'), { method: 'POST' })).toBeUndefined()
  expect(respond('https://elsewhere.test/media/assets/app-1.js')).toBeUndefined()
  expect(respond(`${location.origin}/assets/app-1.js`)).toBeUndefined()
})

describe('a built file', () => {
  it('comes from the cache whatever its query', async () => {
    expect(await ask('assets/app-1.css?x=1')).toBe('served assets/app-1.css')
    expect(asked).toEqual([])
  })

  it('comes from the network when it is not there, and when a fresh one is asked for', async () => {
    await (await caches.open('orvan-shell-one')).delete(at('assets/app-1.js'))
    expect(await ask('assets/app-1.js')).toBe('served assets/app-1.js')
    // A miss is answered from the network without being stored; only `renew` writes to the cache
    // after the install.
    expect(await kept('assets/app-1.js')).toBeUndefined()

    served['assets/app-1.css'] = () => new Response('mended')
    expect(await ask('assets/app-1.css?orvan-fresh=1')).toBe('mended')
    await Promise.all(work)
    expect(await ask('assets/app-1.css')).toBe('mended')
  })
})

describe('a file of the lite front end', () => {
  it('comes from the network, and from the cache when that fails', async () => {
    served['lite/lite.js'] = () => new Response('newer')
    expect(await ask('lite/lite.js')).toBe('newer')
    await Promise.all(work)
    // A bad status, a page of HTML in place of the script and a rejected fetch all have to fall
    // back to the copy, and none may overwrite it.
    for (const failure of [
      () => new Response('', { status: 502 }),
      () => new Response('Log in first', { headers: { 'Content-Type': 'text/html' } }),
      () => Promise.reject(new TypeError('no network')),
    ]) {
      served['lite/lite.js'] = failure
      expect(await ask('lite/lite.js')).toBe('newer')
    }
    await Promise.all(work)
    expect(await kept('lite/lite.js')).toBe('newer')
  })

  it('is waited for three seconds when there is a copy, which the late answer then replaces', async () => {
    let arrive = () => {}
    const slow = () =>
      new Promise<Response>((resolve) => {
        arrive = () => resolve(new Response('late'))
      })
    served['lite/lite.js'] = slow
    // The limit is counted from the request, so 2999 ms leave it open and one more ends it. The
    // cache still works in real time, hence the wait for `answered`.
    vi.useFakeTimers({ toFake: ['setTimeout'] })
    let answer: string | undefined
    const answered = ask('lite/lite.js').then((text) => {
      answer = text
    })
    await vi.advanceTimersByTimeAsync(2999)
    expect(answer).toBeUndefined()
    await vi.advanceTimersByTimeAsync(1)
    await answered
    expect(answer).toBe('served lite/lite.js')
    arrive()
    await Promise.all(work)
    expect(await kept('lite/lite.js')).toBe('late')

    // Without a copy the limit has nothing to offer: the lookup gives undefined, and `race` goes
    // back to waiting for the network, even for a minute.
    await (await caches.open('orvan-shell-one')).delete(at('lite/lite.js'))
    const waited = ask('lite/lite.js')
    await vi.advanceTimersByTimeAsync(60_000)
    arrive()
    expect(await waited).toBe('late')
  })
})
