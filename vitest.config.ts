import { availableParallelism } from 'node:os'
import { svelte } from '@sveltejs/vite-plugin-svelte'
import { playwright } from '@vitest/browser-playwright'
import { defineConfig } from 'vitest/config'
import { findChromium } from './scripts/chromium.ts'

const always = {
  // Patient, for machines that are busy: only a test that fails waits this long.
  expect: { requireAssertions: true, poll: { timeout: 10_000 } },
  testTimeout: 30_000,
  restoreMocks: true,
  unstubGlobals: true,
} as const

export default defineConfig({
  plugins: [svelte()],
  define: { __CLIENT__: JSON.stringify('web/0.1.0+dev') },
  test: {
    projects: [
      {
        extends: true,
        test: {
          ...always,
          name: 'plain',
          environment: 'node',
          setupFiles: ['src/core/testing/patience.ts'],
          include: ['{src,build,local-server,scripts}/**/*.test.ts'],
          exclude: ['**/*.browser.test.ts'],
        },
      },
      {
        // Runes and elements need a browser: in Node the body of an effect never runs and its test passes all the same.
        extends: true,
        test: {
          ...always,
          name: 'browser',
          sequence: { groupOrder: 1 },
          include: ['src/**/*.browser.test.ts'],
          setupFiles: ['src/core/testing/patience.ts', 'src/core/testing/setup.ts'],
          browser: {
            enabled: true,
            headless: true,
            screenshotFailures: false,
            provider: playwright({ launchOptions: { executablePath: findChromium() } }),
            instances: [{ browser: 'chromium' }],
            viewport: { width: 1280, height: 800 },
          },
        },
      },
      {
        // Whole ways through the built application, against a local server of their own.
        test: {
          ...always,
          name: 'journeys',
          // After the others: they wait for real pages, and those for a processor.
          sequence: { groupOrder: 2 },
          // A browser and its server keep about three processors busy: more at once only make every step slower.
          maxWorkers: Math.ceil(availableParallelism() / 3),
          environment: 'node',
          include: ['tests/*.journey.ts'],
          globalSetup: ['tests/build.ts'],
          testTimeout: 120_000,
          hookTimeout: 60_000,
        },
      },
    ],
  },
})
