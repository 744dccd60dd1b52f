import { svelte } from '@sveltejs/vite-plugin-svelte'
import { defineConfig } from 'vite'
import { chunkGroups, ENTRY } from './build/chunks.ts'
import { imports } from './build/imports.ts'
import { lite } from './build/lite.ts'
import { buildName, page } from './build/page.ts'
import { worker } from './build/worker.ts'
import manifest from './package.json' with { type: 'json' }

// Whoever tries an update names a second build of the same sources.
const client = `web/${manifest.version}+${process.env.ORVAN_BUILD ?? buildName(import.meta.dirname)}`

export default defineConfig({
  // The page names its base path itself, so one build serves every path.
  base: './',
  plugins: [svelte(), page(client), imports(), lite(), worker()],
  define: { __CLIENT__: JSON.stringify(client) },
  build: {
    target: ['chrome107', 'firefox104', 'safari16'],
    // The HLS library is one file, loaded by the first stream that needs it.
    chunkSizeWarningLimit: 700,
    rolldownOptions: {
      // The entry leads, so that the base styles come before those of the parts, as they do in development.
      input: [ENTRY, 'index.html'],
      checks: {
        // The lint does not see a circle that leads through a component.
        circularDependency: true,
        // What the first screen shares lies in the entry's file on purpose, whoever else asks for it later.
        ineffectiveDynamicImport: false,
      },
      onLog(level, log, handle) {
        if (log.code !== 'CIRCULAR_DEPENDENCY') return handle(level, log)
        if (!log.message.includes('node_modules')) throw new Error(log.message)
      },
      // Icons are constants of one module: left there, every icon of the application would load with the first.
      optimization: { inlineConst: { mode: 'all', pass: 1 } },
      output: { codeSplitting: { groups: chunkGroups(import.meta.dirname) } },
    },
  },
})
