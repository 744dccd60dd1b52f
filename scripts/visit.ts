import { mkdtemp, rm } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import type { Browser, BrowserContextOptions, Page } from 'playwright-core'
import { build } from 'vite'
import type { ShellKind } from '#core/platform/native-shell.ts'
import { pressUnhurried } from '#core/testing/unhurried.ts'
import { type Shell, startShell } from '../local-server/native/index.ts'
import { type ServerOptions, startServer } from '../local-server/server.ts'
import { launchChromium } from './chromium.ts'
import { connectedView, signInto } from './native-visit.ts'
import { ageing, OLD_AGENT } from './old-engine.ts'

export const DEVICES = {
  phone: { viewport: { width: 360, height: 780 }, deviceScaleFactor: 2, isMobile: true, hasTouch: true },
  desktop: { viewport: { width: 1440, height: 900 } },
  tv: { viewport: { width: 1920, height: 1080 } },
} satisfies Record<string, BrowserContextOptions>

export const LOCALES = { en: 'en-GB', ru: 'ru-RU' }

export interface Visitor {
  device?: keyof typeof DEVICES
  locale?: keyof typeof LOCALES
  /** Mail address of a household member who is signed in already, with the first profile chosen. */
  as?: string
  /** Comes with the oldest browser that is served, and so gets the lite front end. */
  lite?: boolean
  /** Has not yet put away the bell's tip, which lies over the home screen. */
  newcomer?: boolean
  /** Presses faster than people do, and means each press. */
  unhurried?: boolean
  /** Opens the application inside a stand-in from `openShell`; without `as` it is the app's first start. */
  shell?: Shell
}

/** Builds into a folder of its own, so that nobody's running server loses its files. */
export async function buildApart() {
  const dist = await mkdtemp(join(tmpdir(), 'orvan-'))
  const remove = () => rm(dist, { recursive: true, force: true })
  try {
    await build({ logLevel: 'warn', build: { outDir: dist, emptyOutDir: false } })
  } catch (error) {
    await remove()
    throw error
  }
  return { dist, remove }
}

/** The built application on a server of its own, and a browser to open it in; one that is lent outlives the house. */
export async function openHouse(options: ServerOptions, lent?: Browser) {
  const server = await startServer(options)
  const browser = lent ?? (await launchChromium())
  const shells: Shell[] = []

  /** A freshly installed app, which lives as long as the house. */
  async function openShell<Kind extends ShellKind>(kind: Kind): Promise<Shell<Kind>> {
    const shell = await startShell(kind, options.dist ?? 'dist')
    shells.push(shell)
    return shell
  }

  /** A new browser profile with one empty page; addresses are relative to the application. */
  async function visit({
    device = 'desktop',
    locale = 'en',
    lite,
    as,
    newcomer,
    unhurried,
    shell,
  }: Visitor = {}): Promise<Page> {
    const context = await browser.newContext({
      ...DEVICES[device],
      locale: LOCALES[locale],
      baseURL: shell?.url ?? server.url,
      ...(shell && as && { storageState: connectedView(shell) }),
      ...(lite && { userAgent: OLD_AGENT }),
      // An app may be led to the server's https door.
      ignoreHTTPSErrors: shell !== undefined,
    })
    context.setDefaultTimeout(30_000)
    // Browsers refuse in silence, and the page may look right all the same.
    await context.addInitScript(() =>
      addEventListener('securitypolicyviolation', ({ violatedDirective, blockedURI, sourceFile }) => {
        throw new Error(`The page's policy refuses ${violatedDirective} ${blockedURI} from ${sourceFile}`)
      }),
    )
    if (lite) await context.addInitScript(ageing())
    if (unhurried) await context.addInitScript(pressUnhurried)
    // The frame of a trailer has no storage.
    if (device === 'tv') await context.addInitScript(() => top === self && localStorage.setItem('orvan.device', 'tv'))
    if (as && shell) await signInto(shell, server, as)
    else if (as) {
      const password = server.people.find((person) => person.email === as)?.password
      const ask = async (method: 'get' | 'post' | 'put', path: string, data?: object) => {
        const answer = await context.request[method](`api/v1/${path}`, { data })
        if (!answer.ok()) throw new Error(`${path}: ${answer.status()} ${await answer.text()}`)
        return answer
      }
      await ask('post', 'auth/password/login', { email: as, password })
      const { items } = await (await ask('get', 'profiles')).json()
      if (items.length > 0) await ask('post', `profiles/${items[0].id}/select`, {})
      if (items.length > 0 && !newcomer) await ask('put', 'me/hints/bell')
    }
    return context.newPage()
  }

  return {
    ...server,
    visit,
    openShell,
    async close() {
      await (lent ? Promise.all(lent.contexts().map((each) => each.close())) : browser.close())
      await Promise.all([server, ...shells].map((each) => each.close()))
    },
  }
}

export type House = Awaited<ReturnType<typeof openHouse>>
