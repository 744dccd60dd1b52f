/*
 * Runs the text of loader.js in a vm context that imitates a browser page, and checks what it
 * leaves behind. A test describes its browser in a few fields; `start` builds a page from them,
 * runs the script once and hands back the boot object, the added elements, the fetched addresses,
 * the storage, the text and the cookie. The tables compare these with the expected build, cookie,
 * probes and preloads. Every call of `start` makes a page of its own, so no case depends on
 * another.
 */
import { readFileSync } from 'node:fs'
import { createContext, runInContext } from 'node:vm'
import { parse } from 'acorn'
import { describe, expect, it } from 'vitest'
import type { OrvanBoot } from '../app/boot-info.ts'
import { SHELL_GLOBALS } from '../platform/native-shell.ts'

const source = readFileSync(new URL('loader.js', import.meta.url), 'utf8')

/**
 * Chrome 106 and 107 stand on either side of a boundary: the first gets the lite build because of
 * its engine, the second the modern one. So chrome107 serves as the neutral agent when a case
 * names none.
 */
const AGENTS = {
  chrome106: 'Mozilla/5.0 (X11; Linux x86_64) AppleWebKit/537.36 (KHTML, like Gecko) Chrome/106.0.0.0 Safari/537.36',
  chrome107: 'Mozilla/5.0 (X11; Linux x86_64) AppleWebKit/537.36 (KHTML, like Gecko) Chrome/107.0.0.0 Safari/537.36',
  firefox103: 'Mozilla/5.0 (X11; Linux x86_64; rv:103.0) Gecko/20100101 Firefox/103.0',
  safari15: 'Mozilla/5.0 (Macintosh) AppleWebKit/605.1.15 (KHTML, like Gecko) Version/15.6 Safari/605.1.15',
  ios15: 'Mozilla/5.0 (iPhone; CPU iPhone OS 15_7 like Mac OS X) AppleWebKit/605.1.15 Version/15.7 Mobile/15E148',
  // Every browser on this system is the system's engine, whatever it calls itself.
  iosChrome: 'Mozilla/5.0 (iPad; CPU OS 16_1 like Mac OS X) AppleWebKit/605.1.15 CriOS/106.0 Mobile Safari/604.1',
  tv: 'Mozilla/5.0 (SMART-TV; LINUX; Tizen 9.0) AppleWebKit/537.36 (KHTML, like Gecko) Chrome/120.0.0.0 TV Safari/537.36',
  androidTv: 'Mozilla/5.0 (Linux; Android 14; Google TV Streamer) AppleWebKit/537.36 Chrome/120.0.0.0 Safari/537.36',
  unknown: 'Something/1.0',
}

interface Browser {
  agent?: keyof typeof AGENTS
  /**
   * Unknown rather than number, because one case passes the string '1' here and null for the
   * cores, and neither may count as a weak device.
   */
  memory?: unknown
  cores?: unknown
  query?: string
  /**
   * Becomes the id of the page's body. With 'h' the page asks for the probes; with 'p' it stays
   * modern although the lite build is stored.
   */
  mark?: string
  stored?: Record<string, string>
  storage?: 'blocked'
  modules?: false
  modernApi?: false
  languages?: string[]
  /**
   * Null gives a page without a current script, while leaving it out gives the usual address.
   */
  loader?: string | null
  protocol?: string
  globals?: object
}

interface Added {
  rel?: string
  href?: string
  src?: string
}

/** Runs the loader in a page with just what it may ask for. */
function start(browser: Browser = {}) {
  const stored = new Map(Object.entries(browser.stored ?? {}))
  const app = { textContent: '' }
  const added: Added[] = []
  const asked: string[] = []
  // Selectors are looked up as whole strings, so one that the loader spells differently finds an
  // empty list.
  const links: Record<string, object[]> = {
    'script[type="text/orvan-entry"]': [
      { getAttribute: (name: string) => (name === 'data-src' ? 'assets/entry.js' : 'web/1+a') },
    ],
    'link[rel="orvan-preload"]': [{ href: 'shared' }, { href: 'tv' }],
    'link[rel="orvan-preload"]:not([data-when])': [{ href: 'shared' }],
    'link[rel="orvan-catalogue"][data-locale="en"]': [{ href: 'en' }],
    'link[rel="orvan-catalogue"][data-locale="ru"]': [{ href: 'ru' }],
  }
  const loader = browser.loader === undefined ? 'https://home.example/lite/boot.js' : browser.loader
  const page = createContext({
    // The callback is dropped, so nothing that waits for a timer happens in these tests.
    setTimeout: () => 0,
    clearTimeout: () => {},
    fetch: (address: string) => {
      asked.push(address)
      return Promise.reject(new Error('no network'))
    },
    navigator: {
      userAgent: AGENTS[browser.agent ?? 'chrome107'],
      deviceMemory: browser.memory,
      hardwareConcurrency: browser.cores,
      language: browser.languages?.[0] ?? 'en-GB',
      languages: browser.languages ?? ['en-GB'],
    },
    location: { search: browser.query ?? '', protocol: browser.protocol ?? 'http:' },
    localStorage: {
      getItem: (key: string) => stored.get(key) ?? null,
      setItem: (key: string, value: string) => stored.set(key, value),
      removeItem: (key: string) => stored.delete(key),
    },
    document: {
      cookie: '',
      currentScript: loader && { src: loader },
      body: { id: browser.mark ?? '' },
      documentElement: {},
      head: { appendChild: (element: Added) => added.push(element) },
      // Elements are plain objects, which lets a test read back the properties the loader set. One
      // without `noModule` stands for a browser that does not know module scripts.
      createElement: () => (browser.modules === false ? {} : { noModule: false }),
      querySelectorAll: (selector: string) => links[selector] ?? [],
      getElementById: () => app,
    },
    ...browser.globals,
  })
  // `window` has to be the global object itself, so that a property set on one is found on the
  // other.
  runInContext('var window = this', page)
  // The getter throws as soon as `localStorage` is touched, before any of its methods can be
  // called.
  if (browser.storage === 'blocked') {
    runInContext(
      "Object.defineProperty(this, 'localStorage', { get: function () { throw new Error('blocked') } })",
      page,
    )
  }
  // A context has its own built-ins, so the test's own arrays keep `findLast`.
  if (browser.modernApi === false) runInContext('delete Array.prototype.findLast', page)
  runInContext(source, page)
  const boot = page.OrvanBoot as OrvanBoot
  // The text and the cookie are copied here, as the script left them. `added`, `asked` and
  // `stored` are the live collections, so later calls on `boot` still show in `stored`.
  return { boot, added, asked, stored, text: app.textContent, cookie: page.document.cookie as string }
}

it('is written for old engines', () => {
  // The parser throws on any syntax newer than ES5. The length also holds the script to two
  // statements at the top level.
  expect(parse(source, { ecmaVersion: 5 }).body).toHaveLength(2)
})

describe('the choice of the front end', () => {
  // The cases fix which rule wins. A missing engine feature beats an override: Chrome 106 with
  // `?lite=off` is still lite. An override beats the hardware: a stored 'off' stays modern with a
  // memory of 1. The hardware limits depend on the device: 2 cores with a memory of 4 make a TV
  // lite, whereas another browser with 2 cores is shown as lite with a memory of 2.
  it.each<[string, Browser]>([
    ['modern default', {}],
    ['lite memory', { memory: 1, cores: 8 }],
    ['modern default', { memory: 2, cores: 4 }],
    ['lite low-end', { memory: 2, cores: 2 }],
    ['lite tv', { agent: 'tv', memory: 4, cores: 2 }],
    ['lite tv', { agent: 'androidTv', memory: 2, cores: 8 }],
    ['modern default', { agent: 'tv', memory: 4, cores: 4 }],
    ['modern default', { agent: 'tv' }],
    ['modern default', { agent: 'tv', memory: '1', cores: null }],
    ['lite engine', { agent: 'chrome106' }],
    ['lite engine', { agent: 'firefox103' }],
    ['lite engine', { agent: 'safari15' }],
    ['lite engine', { agent: 'ios15' }],
    ['modern default', { agent: 'iosChrome' }],
    ['modern default', { agent: 'unknown' }],
    ['lite engine', { agent: 'unknown', modernApi: false }],
    ['unsupported engine', { modules: false }],
    ['unsupported engine', { modules: false, query: '?lite=on' }],
    ['lite engine', { agent: 'chrome106', query: '?lite=off' }],
    ['lite override', { query: '?a=1&lite=on&b=2' }],
    ['lite override', { stored: { 'orvan.lite': 'on' } }],
    ['modern override', { stored: { 'orvan.lite': 'off' }, memory: 1 }],
    ['modern default', { stored: { 'orvan.lite': 'on' }, globals: { [SHELL_GLOBALS.macos]: {} } }],
    ['lite override', { stored: { 'orvan.lite': 'on' }, globals: { [SHELL_GLOBALS.android]: {} } }],
    ['modern default', { query: '?lite=auto', stored: { 'orvan.lite': 'on' } }],
    ['modern default', { query: '?lite=onwards&elite=on' }],
    ['modern override', { mark: 'p', stored: { 'orvan.lite': 'on' }, memory: 1 }],
    ['unsupported engine', { mark: 'p', agent: 'chrome106' }],
    ['modern default', { query: '?lite=on', storage: 'blocked' }],
  ])('%s: %j', (expected, browser) => {
    const { boot } = start(browser)
    expect(`${boot.mode} ${boot.reason}`).toBe(expected)
  })

  it('is stored until the address or a screen takes it back', () => {
    const { boot, stored } = start({ query: '?lite=on' })
    // The value from the address is written to the storage, and an empty override below removes
    // the key instead of storing an empty string.
    expect([boot.override, stored.get('orvan.lite')]).toEqual(['on', 'on'])
    boot.setOverride('off')
    expect(stored.get('orvan.lite')).toBe('off')
    boot.setOverride('')
    expect(stored.has('orvan.lite')).toBe(false)
  })

  // The path is what precedes `lite/boot.js` in the script's address: `/media/lite/boot.js?v=1`
  // gives `/media/`, and no script gives `/`. `secure` follows the protocol of the page, not that
  // of the script, which is https in the first case too.
  it.each<[string, Browser]>([
    ['orvan_build=modern;path=/;max-age=31536000;samesite=lax', {}],
    ['orvan_build=modern;path=/;max-age=31536000;samesite=lax', { loader: null }],
    [
      'orvan_build=lite;path=/media/;max-age=31536000;samesite=lax;secure',
      { memory: 1, protocol: 'https:', loader: 'https://home.example/media/lite/boot.js?v=1' },
    ],
  ])('tells the server: %s', (cookie, browser) => {
    expect(start(browser).cookie).toBe(cookie)
  })
})

describe('the start', () => {
  it('sends the probes only for a page that asks for them, in a browser, in the full application', () => {
    const probes = ['api/v1/setup', 'api/v1/me', 'api/v1/profiles']
    expect(start({ mark: 'h' }).asked).toEqual(probes)
    expect(Object.keys(start({ mark: 'h' }).boot.probes ?? {})).toEqual(['/setup', '/me', '/profiles'])
    // Each entry lacks one condition: the mark, the right mark, the full build, or a plain
    // browser.
    for (const browser of [
      {},
      { mark: 'p' },
      { mark: 'h', memory: 1 },
      ...Object.values(SHELL_GLOBALS).map((name) => ({ mark: 'h', globals: { [name]: {} } })),
    ]) {
      expect(start(browser).asked, JSON.stringify(browser)).toEqual([])
    }
  })

  // The first language with a catalogue wins, so `en_US` after `de` gives English, and a list
  // without any match gives Russian. For the device the address goes before the storage and the
  // storage before the agent; `auto` skips the stored value and `off` rules the TV out.
  it.each<[string, Browser]>([
    ['shared en', {}],
    ['shared ru', { languages: ['de', 'fr'] }],
    ['shared en', { languages: ['de', 'en_US', 'ru'] }],
    ['shared ru', { stored: { 'orvan.locale': 'ru' } }],
    ['shared en', { stored: { 'orvan.locale': 'de', 'orvan.device': 'desktop' } }],
    ['shared tv en', { agent: 'tv' }],
    ['shared tv en', { query: '?device=tv' }],
    ['shared tv en', { stored: { 'orvan.device': 'tv' } }],
    ['shared en', { query: '?device=auto', stored: { 'orvan.device': 'tv' } }],
    ['shared tv en', { query: '?device=auto', agent: 'tv' }],
    ['shared en', { query: '?device=off', agent: 'tv' }],
  ])('preloads %s: %j', (expected, browser) => {
    const preloads = start(browser).added.filter((element) => element.rel === 'modulepreload')
    expect(preloads.map((link) => link.href).join(' ')).toBe(`assets/entry.js ${expected}`)
  })

  it('tells a browser that is too old so, in its first language', () => {
    // Only the first language counts here, unlike for the catalogues: `de` before `ru` gives the
    // English text.
    const text = (...languages: string[]) => start({ modules: false, languages }).text
    expect(text('ru-KZ')).toBe('Этот браузер слишком старый для Орвана.')
    expect(text('de', 'ru')).toBe('This browser is too old to run Orvan.')
  })
})
