import { readFile } from 'node:fs/promises'
import { resolve } from 'node:path'
import { build, type Plugin } from 'vite'

/** The folder of the boot loader and, beside it, of the front end for TVs and old browsers. */
const FOLDER = 'lite'
const LOADER = 'src/core/boot/loader.js'
const STYLES = 'src/lite/lite.css'
const SCRIPT = 'src/lite/lite.ts'

/** The first engines that know module scripts; older ones are told that they are too old. */
const TARGET = ['chrome61', 'firefox60', 'safari11']

/** Nothing compiles runes here: a store would be shipped as it is written, and throw. */
const withoutSvelte: Plugin = {
  name: 'orvan-without-svelte',
  enforce: 'pre',
  resolveId(id, importer) {
    if (/^svelte($|\/)|\.svelte(\.ts)?$/.test(id)) this.error(`The lite front end cannot use ${id} (from ${importer}).`)
  },
}

export function lite(): Plugin {
  let root = ''
  return {
    name: 'orvan-lite',
    configResolved(config) {
      root = config.root
    },
    configureServer({ config, middlewares }) {
      const folder = `${config.base}${FOLDER}/`
      middlewares.use((request, response, next) => {
        const path = request.url?.split('?')[0]
        const send = async (type: string, file: string) => {
          response.setHeader('Content-Type', type)
          response.end(await readFile(resolve(root, file)))
        }
        // The loader is no module: as it is written, so it runs.
        if (path === `${folder}boot.js`) return send('text/javascript', LOADER).catch(next)
        if (path === `${folder}lite.css`) return send('text/css', STYLES).catch(next)
        if (path === `${folder}lite.js`) request.url = config.base + SCRIPT
        next()
      })
    },
    async generateBundle() {
      const emit = (name: string, source: string | Uint8Array) =>
        this.emitFile({ type: 'asset', fileName: `${FOLDER}/${name}`, source })
      emit('boot.js', await readFile(resolve(root, LOADER)))
      const result = await build({
        root,
        configFile: false,
        logLevel: 'warn',
        publicDir: false,
        plugins: [withoutSvelte],
        build: {
          write: false,
          target: TARGET,
          cssTarget: TARGET,
          modulePreload: false,
          rolldownOptions: {
            input: [resolve(root, SCRIPT), resolve(root, STYLES)],
            output: { entryFileNames: '[name].js', assetFileNames: '[name][extname]' },
          },
        },
      })
      for (const { output } of [result].flat() as {
        output: { fileName: string; code?: string; source?: string }[]
      }[]) {
        for (const file of output) emit(file.fileName, file.code ?? file.source ?? '')
      }
    },
  }
}
