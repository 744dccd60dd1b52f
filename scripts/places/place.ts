import { setTimeout as wait } from 'node:timers/promises'
import type { Page, Request } from 'playwright-core'
import type { ShellKind } from '#core/platform/native-shell.ts'
import type { Shell } from '../../local-server/native/index.ts'
import type { House, Visitor } from '../visit.ts'
import { movesOf, watchMoves } from './moves.ts'

/** Asks the API as the administrator. */
// biome-ignore lint/suspicious/noExplicitAny: each place knows what it asked for
export type Ask = (path: string, method?: string, data?: object) => Promise<any>

/** Something to look at: a screen, a tab, a step of the wizard, a sheet. */
export interface Place {
  name: string
  /** Its address, or how to find one with real ids; what the server must be told first is told here. */
  at: string | ((server: { ask: Ask; house: House }) => string | Promise<string>)
  /** Who looks; the administrator unless given, and a stranger for null. */
  as?: string | null
  /** Inside that app, freshly installed; `prepare` tells its stand-in what to offer. */
  shell?: { kind: ShellKind; prepare?: (shell: Shell) => void }
  /** What to press there. It has to work in both languages and on every device. */
  open?: (page: Page) => Promise<unknown>
  /** Something goes on there that moves it: a film, or a queue at work. */
  lively?: boolean
  /** Whose traces on the server it needs. */
  after?: Place[]
}

const ADMIN = 'anna@orvan.test'

/** One visitor's way from place to place, with a browser profile for each account, or inside an app of that kind. */
export function tour(house: House, visitor: Visitor, kind?: ShellKind) {
  const pages = new Map<string | null, Promise<Page>>()
  const errors: string[] = []

  /** An app has no cookie, so whatever its web view fetches by itself must carry a sign-in of its own. */
  function watchRefusals(page: Page): void {
    page.on('response', (answer) => answer.status() === 401 && errors.push(`401 ${answer.url()}`))
    // A refused picture of another origin fails without an answer.
    page.on('requestfailed', (request) => {
      const reason = request.failure()?.errorText
      if (request.resourceType() === 'image' && reason !== 'net::ERR_ABORTED') errors.push(`${reason} ${request.url()}`)
    })
  }

  async function newPage(as: string | null, app?: Place['shell']): Promise<Page> {
    const shell = app && (await house.openShell(app.kind))
    if (shell) app.prepare?.(shell)
    const page = await house.visit({ ...visitor, ...(as && { as }), shell })
    watchRequests(page)
    await watchMoves(page)
    if (kind) watchRefusals(page)
    return page.on('pageerror', (error) => errors.push(`${error}`))
  }

  function pageOf(as: string | null): Promise<Page> {
    const page = pages.get(as) ?? newPage(as, kind && { kind })
    pages.set(as, page)
    return page
  }

  // An app's requests carry tokens, which only its own page has.
  let office: Promise<Page> | undefined
  const ask: Ask = async (path, method = 'GET', data) => {
    office ??= kind ? house.visit({ as: ADMIN }) : pageOf(ADMIN)
    const answer = await (await office).request.fetch(`api/v1${path}`, { method, data })
    if (!answer.ok()) throw new Error(`${path}: ${answer.status()} ${await answer.text()}`)
    return answer.status() === 204 ? undefined : answer.json()
  }

  const visited = new Set<string>()

  /** Answers the page once it has come to rest, what it threw on the way, and what moved while it loaded. */
  async function goTo({ name, at, as = ADMIN, shell, open, lively, after = [] }: Place) {
    for (const earlier of after) if (!visited.has(earlier.name)) await goTo(earlier)
    visited.add(name)
    const page: Page = await (shell ? newPage(as, shell) : pageOf(as))
    const path = typeof at === 'string' ? at : await at({ ask, house })
    await page.goto(path.slice(1))
    await atRest(page)
    const moves = lively ? [] : await movesOf(page)
    if (open) {
      await open(page)
      await atRest(page)
    }
    return { page, errors: errors.splice(0), moves }
  }

  return { goTo }
}

const unanswered = new WeakMap<Page, Set<Request>>()

function watchRequests(page: Page): void {
  const requests = new Set<Request>()
  unanswered.set(page, requests)
  page
    .on('request', (request) => requests.add(request))
    .on('response', (response) => requests.delete(response.request()))
    .on('requestfailed', (request) => requests.delete(request))
}

/** For an answer to count its head is enough: a film never ends, and nobody reads the probes of a start without a home. */
export async function atRest(page: Page): Promise<void> {
  const requests = unanswered.get(page)
  // A player goes on asking for ever, and shows as it is.
  for (let quiet = 0, asked = 0; quiet < 6 && asked < 160; asked++) {
    await wait(50)
    quiet = requests?.size ? 0 : quiet + 1
  }
  await page.waitForFunction(() => {
    const passing = document
      .getAnimations()
      .some((each) => each.playState === 'running' && each.effect?.getTiming().iterations === 1)
    const loading = [...document.querySelectorAll('[aria-busy="true"]')].some((each) => each.checkVisibility())
    const { innerText } = document.querySelector('main') ?? document.body
    return innerText.trim() !== '' && document.fonts.status === 'loaded' && !loading && !passing
  })
}
