import { readdirSync, readFileSync } from 'node:fs'
import { dirname, join } from 'node:path'
import { expect, test } from 'vitest'

/** A feature uses only those before it, also for types and for what it loads on demand. */
const ORDER = ['offline', 'playback', 'notifications', 'accounts', 'discover', 'library', 'social', 'admin']
/** The second front end is apart, and shares only what these know of the device. */
const LITE = ['offline', 'playback']

/** How the server is described is open to all. */
const DESCRIPTION = /\/(records|exchanges|api)\.ts$|^[^/]+\/api\//
const IMPORT = /\b(?:from|import)\s*\(?\s*['"]([#.][^'"]+)['"]/g

function importsOf(path: string) {
  const text = readFileSync(join(import.meta.dirname, path), 'utf8')
  return [...text.matchAll(IMPORT)].map(([, at = '']) => (at.startsWith('#') ? at.slice(1) : join(dirname(path), at)))
}

test('a feature uses only the features before it', () => {
  const wrong: string[] = []
  for (const feature of [...ORDER, 'lite']) {
    const below = feature === 'lite' ? LITE : ORDER.slice(0, ORDER.indexOf(feature) + 1)
    const files = readdirSync(join(import.meta.dirname, feature), { recursive: true, encoding: 'utf8' })
    expect(files).not.toHaveLength(0)
    for (const file of files.filter((name) => /\.(ts|svelte)$/.test(name))) {
      const path = join(feature, file)
      for (const used of importsOf(path)) {
        const [top = ''] = used.split('/')
        if (ORDER.includes(top) && !below.includes(top) && !DESCRIPTION.test(used)) wrong.push(`${path} uses ${used}`)
      }
    }
  }
  expect(wrong).toEqual([])
})

test('the fields of an object are written out: among those that are spread, nobody looks for unknown ones', () => {
  const folders = ['src', 'local-server', 'scripts', 'tests', 'build']
  const files = folders.flatMap((folder) =>
    readdirSync(folder, { recursive: true, encoding: 'utf8' }).map((file) => join(folder, file)),
  )
  const sources = files.filter((file) => /\.(ts|svelte)$/.test(file))
  expect(sources.length).toBeGreaterThan(1000)
  expect(sources.filter((file) => /\.{3}\{/.test(readFileSync(file, 'utf8')))).toEqual([])
})
