/*
 * Checks which WebSocket address the page's policy allows, depending on the request's headers.
 * Each row gives headers and the expected `connect-src` sources.
 */
import { mkdtemp, rm, writeFile } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { expect, onTestFinished, test } from 'vitest'
import { servePage } from './pages.ts'

test.for<[headers: Record<string, string>, sources: string]>([
  [{ Host: 'media.example:8443', 'X-Forwarded-Proto': 'https' }, "'self' wss://media.example:8443 blob:"],
  [{ Host: 'media.example' }, "'self' ws://media.example blob:"],
  // Nobody can loosen the policy by the name under which the page is asked for.
  [{ Host: '*' }, "'self' blob:"],
  [{ Host: 'media.example;script-src' }, "'self' blob:"],
  [{ Host: 'media.example', 'X-Forwarded-Proto': 'https: http' }, "'self' blob:"],
])('a page asked for with %j may connect to %s', async ([headers, sources]) => {
  const dist = await mkdtemp(join(tmpdir(), 'orvan-'))
  onTestFinished(() => rm(dist, { recursive: true }))
  // `servePage` answers 404 without a policy when the folder has no `index.html`.
  await writeFile(join(dist, 'index.html'), '<html><head></head><body>')
  const page = await servePage(new Request('http://localhost/media/', { headers }), '', dist, '/media')
  // The separators on both sides pin the whole directive, so an extra source would fail the test.
  expect(page.headers.get('Content-Security-Policy')).toContain(`; connect-src ${sources}; `)
})
