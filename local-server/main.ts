import { resolve } from 'node:path'
import { parseArgs } from 'node:util'
import { announce } from './announce.ts'
import { startServer } from './server.ts'

const { values } = parseArgs({
  options: {
    port: { type: 'string' },
    host: { type: 'string' },
    base: { type: 'string' },
    dist: { type: 'string' },
    control: { type: 'boolean' },
  },
})

const server = await startServer({
  port: Number(values.port ?? 0),
  control: values.control ?? false,
  ...(values.host && { host: values.host }),
  ...(values.base && { base: values.base }),
  ...(values.dist && { dist: resolve(values.dist) }),
})

announce(server.url, server.people)

for (const signal of ['SIGINT', 'SIGTERM'] as const) {
  process.once(signal, () => void server.close().then(() => process.exit()))
}
