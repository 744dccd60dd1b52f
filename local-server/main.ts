/*
 * Starts the local server from command line flags, announces its address and, if asked, starts an
 * app shell beside it. The server must be up first, since the announcements need its address.
 */
import { resolve } from 'node:path'
import { parseArgs } from 'node:util'
import { announce, announceApp, announceSetup } from './announce.ts'
import { startShell } from './native/index.ts'
import { startServer } from './server.ts'

const { values } = parseArgs({
  options: {
    port: { type: 'string' },
    host: { type: 'string' },
    base: { type: 'string' },
    dist: { type: 'string' },
    control: { type: 'boolean' },
    setup: { type: 'boolean' },
    shell: { type: 'string' },
  },
})

const server = await startServer({
  port: Number(values.port ?? 0),
  control: values.control ?? false,
  ...(values.host && { host: values.host }),
  ...(values.base && { base: values.base }),
  ...(values.dist && { dist: resolve(values.dist) }),
})

// Setup takes the configuration away first, and what that returns is announced with the address.
if (values.setup) announceSetup(server.url, server.control.unconfigure())
else announce(server.url, server)

const kind = values.shell
if (kind === 'android' || kind === 'macos') {
  const shell = await startShell(kind, resolve(values.dist ?? 'dist'))
  shell.offerUpdate()
  // An unknown shell only prints a message below; the server keeps running.
  announceApp(shell.url, server.url)
} else if (kind !== undefined) console.error('  --shell takes android or macos.')

for (const signal of ['SIGINT', 'SIGTERM'] as const) {
  // Handles each signal once: if closing hangs, a second Ctrl+C meets no handler and ends the
  // process at once.
  process.once(signal, () => void server.close().then(() => process.exit()))
}
