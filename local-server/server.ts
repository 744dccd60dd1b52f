/*
 * Builds the local server: a household filled with sample data, one Hono application over it, and
 * the hub on the same HTTP server. A request passes the redirects, the CORS headers and the
 * planned faults before it reaches the API, the guests' calls, the mail page, the control door,
 * the media routes or, last, the pages of the application. The settings object belongs to the
 * household and gets its last values only once the port is known.
 */
import type { Server } from 'node:http'
import type { AddressInfo } from 'node:net'
import { createAdaptorServer, type HttpBindings } from '@hono/node-server'
import { Hono } from 'hono'
import { cors } from 'hono/cors'
import { seedAccounts, seedInvitations } from './accounts/seed.ts'
import { appDownloads, sampleApps } from './apps.ts'
import { createControl } from './control.ts'
import { answerFault, createFaults, loseAnswer, RESTARTING } from './faults.ts'
import { createFeatures } from './features.ts'
import type { Commands } from './handlers.ts'
import { createHousehold, type Settings } from './household.ts'
import { mailPage } from './mailbox.ts'
import { createMove } from './native/moved.ts'
import { buildOf, servePage } from './pages.ts'
import { createApi } from './router.ts'
import { serveHub } from './sockets.ts'
import { rootOf } from './visitor.ts'

export interface ServerOptions {
  /** A free one when absent. */
  port?: number
  /** Only this machine unless named. */
  host?: string
  /** Where the server lives on its origin, such as `/media/`. */
  base?: string
  /** Folder of the built application; without it only the API answers. */
  dist?: string
  /** Opens the control door to other processes; the caller has it anyway. */
  control?: boolean
  settings?: Partial<Settings>
}

export type LocalServer = Awaited<ReturnType<typeof startServer>>

/** Pages of native shells live on an origin of their own and show a token instead of a cookie. */
const shells = cors({
  // The caller's origin is echoed back, but credentials are not allowed, so browsers keep answers
  // to requests with cookies from pages of other origins.
  origin: (origin) => origin,
  allowHeaders: [
    'Authorization',
    'Content-Type',
    'If-Match',
    'If-None-Match',
    'Range',
    'If-Range',
    'X-Request-Id',
    'X-Orvan-Client',
    'X-Orvan-Password',
    'X-Orvan-Profile-Pin',
    'X-Setup-Token',
    'X-Orvan-Guest',
  ],
  exposeHeaders: ['ETag', 'X-Request-Id', 'Content-Range', 'Accept-Ranges', 'Retry-After', 'Server-Timing'],
  maxAge: 600,
})

const isLocal = ({ incoming }: HttpBindings) => /^(::ffff:)?127\.|^::1$/.test(incoming.socket.remoteAddress ?? '')

export async function startServer(options: ServerOptions = {}) {
  // Ends up with a leading slash and no trailing one: /media/ becomes /media, while an absent base
  // or a single slash becomes empty. The routes below can then append their own slash.
  const base = `/${options.base ?? ''}`.replace(/\/+/g, '/').replace(/\/$/, '')
  const household = createHousehold()
  const { settings, mail } = household
  const { handlers, open, media, invitations, seedLinks, commands } = createFeatures(household)
  const people = await seedAccounts(household)
  seedInvitations(household, invitations)
  const links = await seedLinks()
  const faults = createFaults()
  const site = { dist: options.dist }
  const { redirects, moveTo } = createMove(base)
  const control = { ...createControl(household, faults, site), moveTo, ...commands }

  // The calls of guests lie outside the API, below the address of their link; that address itself is a page.
  const belowLink = `${base}/p/:token/:call{.+}`
  const apiOf = (guests: boolean) => {
    const own = Object.entries(handlers).filter(([path]) => path.startsWith('/p/') === guests)
    return createApi({ handlers: Object.fromEntries(own), open, household, base })
  }
  const guestApi = new Hono().route(`${base}/`, apiOf(true))

  const app = new Hono<{ Bindings: HttpBindings }>()
  app.use(redirects)
  // CORS stands before the faults, so that a planned failure still carries its headers and a
  // preflight, answered here, uses up no fault.
  app.use(`${base}/api/*`, shells)
  app.use(`${base}/m/*`, shells)
  app.use(belowLink, shells)
  // While the household is away, a request that gets here is answered as restarting and no planned
  // fault is consulted. Otherwise the path is matched without the base. A fault without an answer
  // lets the request through, and lose cuts the socket after the handler has done its work.
  app.use(async ({ req, env }, next) => {
    const away = household.now() < household.settings.away_until
    const fault = away ? RESTARTING : faults.meet(req.method, req.path.slice(base.length))
    const answer = fault && (await answerFault(fault, req.raw, () => env.incoming.socket.destroy()))
    if (answer) return answer
    await next()
    return fault?.act === 'lose' ? loseAnswer(env.incoming.socket) : undefined
  })
  app.route(`${base}/api/v1`, apiOf(false))
  app.all(belowLink, ({ req, env }) => guestApi.fetch(req.raw, env))
  app.get(`${base}/m/mail`, ({ req, env, html, notFound }) =>
    isLocal(env) ? html(mailPage(mail.mails, rootOf(req.raw, base))) : notFound(),
  )
  // Without the option a command answers 404, like an unknown one. A body that is not JSON reaches
  // the command as undefined, and a missing result is sent as null.
  app.post(`${base}/m/control/:command`, async ({ req, json, notFound }) => {
    const command = options.control ? (control as Commands)[req.param('command')] : undefined
    if (!command) return notFound()
    return json((await command(await req.json().catch(() => undefined))) ?? null)
  })
  for (const routes of [appDownloads, ...media]) app.route(`${base}/m`, routes)
  // Registered last, so it sees what no route above answered. The check wants api or m as a whole
  // first segment: m/x is refused, movies/x is a page.
  app.get('*', ({ req, redirect, notFound }) => {
    if (req.path === base) return redirect(`${base}/`)
    const path = req.path.slice(base.length + 1)
    const isPage = req.path.startsWith(`${base}/`) && !/^(api|m)(\/|$)/.test(path)
    return isPage && site.dist ? servePage(req.raw, path, site.dist, base) : notFound()
  })

  const server = createAdaptorServer({ fetch: app.fetch, overrideGlobalObjects: false }) as Server
  const dropPages = serveHub(server, household, faults, base)
  await new Promise<void>((resolve, reject) => {
    server.once('error', reject)
    server.listen(options.port ?? 0, options.host ?? '127.0.0.1', resolve)
  })
  const root = `http://localhost:${(server.address() as AddressInfo).port}${base}`
  // Runs after listening because the addresses need the real port, which the system chooses when 0
  // was asked for. The caller's settings come last and win over the derived ones.
  Object.assign(settings, {
    build: (site.dist && (await buildOf(site.dist))) || settings.build,
    public_url: root,
    native_apps: sampleApps(root, settings.version),
    ...options.settings,
  })

  return {
    /** With a trailing slash. */
    url: `${root}/`,
    people,
    links,
    control,
    household,
    // The hub's sockets are dropped first, because closeAllConnections leaves upgraded connections
    // alone and server.close would wait for them. The function uses no this, so it can be handed
    // on bare.
    close: () =>
      new Promise<void>((resolve) => {
        dropPages()
        server.close(() => resolve())
        server.closeAllConnections()
      }),
  }
}
