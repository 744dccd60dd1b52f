import { existsSync, readdirSync } from 'node:fs'
import { readFile } from 'node:fs/promises'
import { resolve } from 'node:path'
import { build, type Plugin, type ResolvedConfig, type Rolldown } from 'vite'

/** The folder of the boot loader and, beside it, of the front end for TVs and old browsers. */
const FOLDER = 'lite'
const LOADER = 'src/core/boot/loader.js'
const SOURCES = 'src/lite'

/** The first engines that know module scripts; older ones are told that they are too old. */
export const OLDEST = { chrome: 61, firefox: 60, safari: 11 }

const TYPES: Record<string, string> = { js: 'text/javascript', css: 'text/css', woff2: 'font/woff2' }

type Project = Pick<ResolvedConfig, 'root' | 'define'>

/** Nothing compiles runes here: a store would be shipped as it is written, and throw. */
const withoutSvelte: Plugin = {
  name: 'orvan-without-svelte',
  enforce: 'pre',
  resolveId(id, importer) {
    if (/^svelte($|\/)|\.svelte(\.ts)?$/.test(id)) this.error(`The lite front end cannot use ${id} (from ${importer}).`)
  },
}

/** The start script, and `lite-<folder>` for every folder with a `module.ts`. */
function entries(root: string): [name: string, source: string][] {
  const modules = readdirSync(resolve(root, SOURCES))
    .map((folder): [string, string] => [`lite-${folder}`, resolve(root, SOURCES, folder, 'module.ts')])
    .filter(([, source]) => existsSync(source))
  return [['lite', resolve(root, SOURCES, 'lite.ts')], ...modules]
}

/** A plain script and the style sheet it imports. Built together, entries would share chunks and import them. */
async function bundle({ root, define }: Project, name: string, input: string) {
  const target = Object.entries(OLDEST).map(([engine, version]) => engine + version)
  const result = await build({
    root,
    base: './',
    configFile: false,
    logLevel: 'warn',
    publicDir: false,
    plugins: [withoutSvelte],
    // Shared modules may say `globalThis`, which the oldest engines do not know.
    define: { ...define, globalThis: 'window' },
    build: {
      write: false,
      target,
      cssTarget: target,
      cssCodeSplit: false,
      modulePreload: false,
      rolldownOptions: {
        input,
        output: {
          format: 'iife',
          entryFileNames: `${name}.js`,
          assetFileNames: ({ names }) => (names[0]?.endsWith('.css') ? `${name}.css` : '[name][extname]'),
        },
      },
    },
  })
  return (result as Rolldown.RolldownOutput).output
}

export const buildLite = async (project: Project) =>
  (await Promise.all(entries(project.root).map(([name, input]) => bundle(project, name, input)))).flat()

export const contentOf = (file: Rolldown.OutputChunk | Rolldown.OutputAsset) =>
  file.type === 'chunk' ? file.code : file.source

export function lite(): Plugin {
  let config: ResolvedConfig
  // The loader is no module: as it is written, so it runs.
  const loader = () => readFile(resolve(config.root, LOADER))
  return {
    name: 'orvan-lite',
    configResolved(resolved) {
      config = resolved
    },
    configureServer({ middlewares, watcher }) {
      let built: ReturnType<typeof buildLite> | undefined
      watcher.on('all', () => {
        built = undefined
      })
      async function find(name: string) {
        if (name === 'boot.js') return loader()
        built ??= buildLite(config)
        const file = (await built).find(({ fileName }) => fileName === name)
        return file && contentOf(file)
      }
      middlewares.use(config.base + FOLDER, (request, response, next) => {
        const name = request.url?.split('?')[0]?.slice(1) ?? ''
        find(name).then((content) => {
          if (content === undefined) return next()
          response.setHeader('Content-Type', TYPES[name.split('.').pop() ?? ''] ?? 'application/octet-stream')
          response.end(content)
        }, next)
      })
    },
    async generateBundle() {
      const emit = (name: string, source: string | Uint8Array) =>
        this.emitFile({ type: 'asset', fileName: `${FOLDER}/${name}`, source })
      emit('boot.js', await loader())
      for (const file of await buildLite(config)) emit(file.fileName, contentOf(file))
    },
  }
}
