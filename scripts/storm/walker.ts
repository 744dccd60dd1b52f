import type { Page } from 'playwright-core'
import type { Fault } from '../../local-server/faults.ts'
import { places } from '../places/index.ts'
import type { Ask } from '../places/place.ts'
import type { DEVICES, House } from '../visit.ts'
import { faultsOf, lookAt, pressable } from './look.ts'

const ADMIN = 'anna@orvan.test'
/** Steps between two calm moments, in which the server answers everything. */
export const STRETCH = 12

const TEXTS = ['Ёлки-палки', '👩‍👩‍👧‍👦🎬', '<img src=x onerror=alert(1)>', '%', '-1', '1e999', ' ', 'x'.repeat(3000)]
const KEYS = 'Tab Tab Shift+Tab Enter Space Escape ArrowDown ArrowUp ArrowLeft ArrowRight End Backspace'.split(' ')
const PATHS = ['/api/v1/*', '/api/v1/*', '/api/v1/me*', '/assets/*', '/assets/*.json']
const FAULTS: Partial<Fault>[] = [
  ...[401, 403, 404, 409, 429, 500, 503].map((status) => ({ status })),
  { act: 'html' },
  { act: 'bare', status: 502 },
  { act: 'hang' },
  { act: 'drop' },
  { act: 'lose' },
  { delay_ms: 3000 },
]
/** What the browser or the application logs about a fault that was made on purpose. */
const EXPECTED =
  /Failed to (load|fetch)|did not load|Unexpected token '<'|WebSocket|ApiError|DeadlineError|AbortError|dynamically imported|preload CSS|catalogue/

/** Numbers from 0 to 1 that follow from a seed. */
export function dice(seed: number): () => number {
  let state = seed
  return () => {
    state = (state * 48_271) % 2_147_483_647
    return state / 2_147_483_647
  }
}

/** A page that does not answer is itself a finding. */
export async function inTime<T>(work: Promise<T>, ms = 12_000): Promise<T> {
  let timer: ReturnType<typeof setTimeout> | undefined
  const limit = new Promise<never>((_, reject) => {
    timer = setTimeout(() => reject(new Error(`stood still for ${ms} ms`)), ms)
  })
  return Promise.race([work, limit]).finally(() => clearTimeout(timer))
}

export interface WalkerOptions {
  house: House
  device: keyof typeof DEVICES
  /** Lists of the table of places. */
  features: string[]
  random: () => number
  /** Told of everything that must not happen, with the steps before it. */
  report: (what: string, trail: string[], page: Page | undefined) => void
}

/** Somebody who presses whatever is there, on one device. */
export class Walker {
  readonly #options: WalkerOptions
  readonly #trail: string[] = []
  readonly #pages = new Map<string | null, Page>()
  #page: Page | undefined
  #turn = 0

  /** Most steps press something, and many of those at once again. */
  readonly #ways: [weight: number, name: string, walk: (page: Page) => Promise<unknown>][] = [
    [5, 'press', (page) => this.#press(page)],
    [3, 'hasty', (page) => this.#press(page, true)],
    [3, 'key', (page) => page.keyboard.press(this.#note(this.#pick(KEYS)))],
    [2, 'back', (page) => page.goBack({ waitUntil: 'commit' })],
    [1, 'forward', (page) => page.goForward({ waitUntil: 'commit' })],
    [1, 'reload', (page) => page.reload({ waitUntil: 'commit' })],
    [1, 'tab', (page) => this.#changeTab(page)],
    [1, 'rotate', (page) => this.#rotate(page)],
    [1, 'sleep', (page) => this.#sleep(page)],
  ]

  constructor(options: WalkerOptions) {
    this.#options = options
  }

  /** Goes to some place, and on from there. */
  async walk(): Promise<void> {
    const turn = ++this.#turn
    const { house, random } = this.#options
    await inTime(this.#start(), 15_000).catch((error) => this.#note(`${error}`.split('\n')[0] ?? ''))
    for (let step = 0; step < STRETCH && turn === this.#turn; step++) {
      if (random() < 0.2) this.#disturb()
      if (random() < 0.03) house.control.dropHub()
      await this.#step()
    }
  }

  /** Whoever was slow goes no further: the calm look must not meet a walker that still walks. */
  stop(): void {
    this.#turn++
  }

  /** With a server that answers, every page comes to rest. Slow is not stuck. */
  async calm(): Promise<void> {
    const page = this.#page
    if (!page) return
    const isReady = async () => {
      const { broken, busy, unfocused } = await inTime(lookAt(page), 30_000)
      return !broken && !busy && !(unfocused && this.#needsFocus(page))
    }
    // For a moment a page also looks ready before its screen begins to load.
    for (let half = 0, ready = 0; half < 120 && ready < 2; half++) {
      ready = (await isReady()) ? ready + 1 : 0
      await page.waitForTimeout(500)
    }
    const { busy, broken, unfocused } = await this.#look(page)
    if (busy) this.#tell(`still loads: ${busy}`)
    if (broken) this.#tell('is empty or broken')
    if (unfocused && this.#needsFocus(page)) this.#tell('has no focus')
    // One that was asked for may still open.
    const hasDialog = async () => (await inTime(lookAt(page))).dialogs > 0
    for (let tries = 0; tries < 5 && (await hasDialog()); tries++) await page.keyboard.press('Escape', { delay: 400 })
    if (await hasDialog()) this.#tell('has a dialog that Escape does not close')
  }

  #pick<T>(list: readonly T[]): T {
    return list[Math.floor(this.#options.random() * list.length)] as T
  }

  #note(what: string): string {
    this.#trail.push(what)
    return what
  }

  #tell(what: string): void {
    const at = this.#page ? ` at ${new URL(this.#page.url()).pathname}` : ''
    this.#options.report(`${this.#options.device} ${what}${at}`, this.#trail.slice(-14), this.#page)
  }

  /** While a film plays, the remote needs no focus. */
  #needsFocus(page: Page): boolean {
    return this.#options.device === 'tv' && !/\/(play|api)\//.test(page.url())
  }

  #disturb(): void {
    const fault = { path: this.#pick(PATHS), times: this.#pick([1, 2, 4]), ...this.#pick(FAULTS) }
    this.#options.house.control.addFault(fault)
    this.#note(`server: ${JSON.stringify(fault)}`)
  }

  async #step(): Promise<void> {
    const page = this.#page
    if (!page) return
    // What is gone or covered cannot be pressed; only a page that stands still matters.
    const judge = (error: Error) => {
      if (error.message.startsWith('stood still')) this.#tell(error.message)
    }
    const [, name, walk] = this.#pick(this.#ways.flatMap((way) => Array<typeof way>(way[0]).fill(way)))
    this.#note(name)
    await inTime(walk(page)).catch(judge)
    const now = this.#page ?? page
    if (!now.url().startsWith(this.#options.house.url)) await now.goto('home').catch(judge)
    await now.waitForTimeout(this.#pick([0, 50, 350]))
    await this.#look(now).catch(judge)
  }

  async #look(page: Page) {
    const look = await inTime(lookAt(page))
    // A sign-in elsewhere begins at the server, whose refusal is no page of the application.
    if (!page.url().includes('/api/')) for (const fault of faultsOf(look)) this.#tell(fault)
    return look
  }

  #watch = (page: Page): Page =>
    page
      .on('pageerror', (error) => {
        if (page.url().startsWith(this.#options.house.url)) this.#tell(`throws ${error.stack ?? error}`)
      })
      .on('console', (line) => {
        if (line.type() === 'error' && !EXPECTED.test(line.text())) this.#tell(`logs ${line.text()}`)
      })
      .on('dialog', (dialog) => dialog.accept().catch(() => {}))
      .on('crash', () => this.#tell('loses the page'))

  async #pageOf(as: string | null): Promise<Page> {
    const { house, device } = this.#options
    const old = this.#pages.get(as)?.context().pages().at(-1)
    // Who was signed out on the way comes back as somebody new.
    if (old && !(as && /signin|who/.test(old.url()))) return old
    await this.#pages.get(as)?.context().close()
    const fresh = await house.visit({ device, locale: device === 'phone' ? 'ru' : 'en', ...(as && { as }) })
    fresh.context().on('page', this.#watch).setDefaultTimeout(3000)
    this.#pages.set(as, this.#watch(fresh))
    return fresh
  }

  async #start(): Promise<void> {
    const { house, features } = this.#options
    const { name, at, open, as = ADMIN } = this.#pick(places[this.#pick(features)] ?? [])
    this.#note(`— ${name}`)
    const ask: Ask = async (path, method = 'GET', data) =>
      (await (await this.#pageOf(ADMIN)).request.fetch(`api/v1${path}`, { method, data })).json()
    const page = await this.#pageOf(as)
    this.#page = page
    // Some places take the network away.
    await page.context().setOffline(false)
    await page.goto((typeof at === 'string' ? at : await at({ ask, house })).slice(1))
    await page.waitForTimeout(700)
    await open?.(page)
  }

  async #press(page: Page, hasty = false): Promise<void> {
    const { device, random } = this.#options
    // On a busy machine a page takes its time, and nothing would be pressed at all.
    for (let tries = 0; tries < 20 && (await pressable(page).catch(() => [])).length === 0; tries++)
      await page.waitForTimeout(250)
    const all = (await pressable(page)).filter(({ name }) => !/Sign out|Выйти/.test(name) || random() < 0.1)
    const { at, name, typing } = this.#pick(all)
    this.#note(`“${name}”`)
    const element = page.locator(`[data-at="${at}"]`).first()
    if (hasty) return element.press('Enter', { timeout: 500 })
    if (device === 'phone') await element.tap({ timeout: 1500, force: true })
    else if (device === 'tv' || random() < 0.5) await element.press('Enter', { timeout: 1500 })
    else await element.click({ timeout: 1500, force: true })
    if (typing) await page.keyboard.insertText(this.#note(this.#pick(TEXTS)))
  }

  /** Opens the page once more beside itself, or goes back to the first tab. */
  async #changeTab(page: Page): Promise<void> {
    const [first, ...others] = page.context().pages()
    if (first && others.length > 1) {
      this.#page = first
      await first.bringToFront()
      for (const each of others) await each.close()
      return
    }
    this.#page = await page.context().newPage()
    await this.#page.goto(page.url(), { waitUntil: 'commit' })
  }

  async #rotate(page: Page): Promise<void> {
    if (this.#options.device === 'phone') await page.setViewportSize({ width: this.#pick([360, 780]), height: 780 })
  }

  /** As a browser does with a tab that nobody looks at. */
  async #sleep(page: Page): Promise<void> {
    const devtools = await page.context().newCDPSession(page)
    for (const state of ['frozen', 'active'] as const) await devtools.send('Page.setWebLifecycleState', { state })
  }
}
