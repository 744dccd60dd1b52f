import { parseArgs } from 'node:util'
import { createServer } from 'vite'
import { announce } from '../local-server/announce.ts'
import { startServer } from '../local-server/server.ts'

/** Pages and their live reload come from Vite, everything else from the local server behind it. */
const { values } = parseArgs({ options: { port: { type: 'string' }, base: { type: 'string' } } })
const base = `/${values.base ?? ''}/`.replace(/\/+/g, '/')

// Page and server name the same build, or the page would offer an update.
process.env.ORVAN_BUILD ??= 'dev'

const api = await startServer({ base, settings: { build: process.env.ORVAN_BUILD } })
const vite = await createServer({
  base,
  server: {
    port: Number(values.port ?? 5173),
    proxy: { [`^${base}(api/|m/|p/[^/]+/.)`]: { target: new URL(api.url).origin, ws: true } },
  },
})
await vite.listen()
const url = vite.resolvedUrls?.local[0] ?? api.url
// Mailed links and passkeys belong to the address that people see.
api.control.set({ public_url: url.replace(/\/$/, '') })
announce(url, api)

for (const signal of ['SIGINT', 'SIGTERM'] as const) {
  process.once(signal, () => void Promise.all([vite.close(), api.close()]).then(() => process.exit()))
}
