import { createHash } from 'node:crypto'
import { resolve } from 'node:path'
import { build, type Plugin, type ResolvedConfig, type Rolldown } from 'vite'
import type { Build } from '#core/updates/worker/shell-cache.ts'

const SCRIPT = 'src/core/updates/worker/worker.ts'
const FILE = 'sw.js'
/** What the worker keeps of a build, besides the page. */
const KEPT = /^(assets|lite)\//

/** One plain script: not every browser takes a module as a background worker. */
async function bundleWorker({ root, build: { target } }: ResolvedConfig, constants: Build): Promise<string> {
  const result = await build({
    root,
    configFile: false,
    logLevel: 'warn',
    publicDir: false,
    define: { __BUILD__: JSON.stringify(constants) },
    build: {
      write: false,
      target,
      rolldownOptions: { input: resolve(root, SCRIPT), output: { format: 'iife' } },
    },
  })
  const [script] = ([result].flat() as Rolldown.RolldownOutput[]).flatMap(({ output }) => output)
  if (script?.type !== 'chunk') throw new Error(`${SCRIPT} gave no script`)
  return script.code
}

/** Writes the background worker into the application's root folder; it has to know all files of the build. */
export function worker(): Plugin {
  let config: ResolvedConfig
  return {
    name: 'orvan-worker',
    configResolved(resolved) {
      config = resolved
    },
    configureServer({ middlewares }) {
      middlewares.use(async (request, response, next) => {
        if (request.url?.split('?')[0] !== config.base + FILE) return next()
        response.setHeader('Content-Type', 'text/javascript')
        response.end(await bundleWorker(config, { version: 'dev', files: [] }))
      })
    },
    generateBundle: {
      order: 'post',
      async handler(_, bundle) {
        const hash = createHash('sha256')
        for (const output of Object.values(bundle)) {
          hash.update(output.fileName).update(output.type === 'chunk' ? output.code : output.source)
        }
        const version = hash.digest('hex').slice(0, 16)
        const files = Object.keys(bundle).filter((name) => KEPT.test(name))
        this.emitFile({ type: 'asset', fileName: FILE, source: await bundleWorker(config, { version, files }) })
      },
    },
  }
}
