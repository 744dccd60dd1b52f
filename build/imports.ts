import { resolve } from 'node:path'
import type { Plugin } from 'vite'

const FETCH_AHEAD = 'src/core/shell/fetch-ahead.ts'

/** Puts our own module in the place of Vite's helper, which starts an import before it knows whether its files will come. */
export function imports(): Plugin {
  let root = ''
  return {
    name: 'orvan-imports',
    enforce: 'pre',
    apply: 'build',
    configResolved(config) {
      root = config.root
    },
    load: {
      filter: { id: /vite\/preload-helper/ },
      handler: () => `export { fetchAhead as __vitePreload } from ${JSON.stringify(resolve(root, FETCH_AHEAD))}`,
    },
  }
}
