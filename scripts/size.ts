/*
 * Builds the application in memory and prints what its parts weigh after gzip. First come the two
 * starts, that of the full application and that of the lite front end, then what each screen adds
 * on demand. The full start is the union of the closures of its sources, and the screens are
 * measured against that union, so it must be complete before they are. The exit code is 1 when a
 * start exceeds its limit.
 */
import { relative } from 'node:path'
import { gzipSync } from 'node:zlib'
import { build, type Rolldown } from 'vite'
import { chunkOf, ENTRY, FIRST_SCREEN } from '../build/chunks.ts'

/** What a signed-in user downloads before the first screen stands. */
const START = [ENTRY, ...FIRST_SCREEN]
/**
 * In bytes after gzip, and for scripts alone: style sheets are printed but do not count towards
 * it.
 */
const LIMIT = 90_000
/** The same for the lite front end. */
const LITE_START = ['lite/boot', 'lite/lite', 'lite/lite-browse']
const LITE_LIMIT = 35_000

const { output } = (await build({ logLevel: 'warn', build: { write: false } })) as Rolldown.RolldownOutput
const files = new Map(output.map((file) => [file.fileName, file]))
const chunks = output.filter((file) => file.type === 'chunk')

const sizes = new Map<string, number>()
function sizeOf(name: string): number {
  let size = sizes.get(name)
  if (size === undefined) {
    const file = files.get(name)
    // A name that the build did not produce counts as 0, so a lite script without a style sheet
    // needs no special case.
    size = file ? gzipSync(file.type === 'chunk' ? file.code : file.source, { level: 9 }).length : 0
    sizes.set(name, size)
  }
  return size
}

const sum = (names: Iterable<string>) => [...names].reduce((total, name) => total + sizeOf(name), 0)
const kB = (bytes: number) => `${(bytes / 1000).toFixed(1).padStart(8)} kB`
const sourceOf = (chunk: Rolldown.OutputChunk) => relative(process.cwd(), chunk.facadeModuleId ?? '')

/** A chunk and all it cannot run without: scripts and style sheets. */
function closure(chunk: Rolldown.OutputChunk) {
  const scripts = new Set([chunk.fileName])
  const styles = new Set<string>()
  // A set also visits what is added during its loop, so this follows imports of imports, and ends
  // even when chunks import each other. Dynamic imports are not followed.
  for (const name of scripts) {
    const each = files.get(name)
    if (each?.type !== 'chunk') continue
    for (const imported of each.imports) scripts.add(imported)
    for (const sheet of each.viteMetadata?.importedCss ?? []) styles.add(sheet)
  }
  return { scripts, styles }
}

const start = { scripts: new Set(['lite/boot.js']), styles: new Set<string>() }
for (const source of START) {
  const { scripts, styles } = closure(chunkOf(chunks, process.cwd(), source))
  for (const name of scripts) start.scripts.add(name)
  for (const name of styles) start.styles.add(name)
}

console.log('\nCompressed with gzip       script      styles\n')
const line = (script: number, styles: number, name: string) =>
  console.log(`${' '.repeat(16)}${kB(script)} ${kB(styles)}   ${name}`)

line(sum(start.scripts), sum(start.styles), 'full application, until a signed-in user sees the home screen')
const liteScript = sum(LITE_START.map((name) => `${name}.js`))
line(liteScript, sum(LITE_START.map((name) => `${name}.css`)), 'lite front end, until the same screen')

console.log('\nOn demand, beyond that\n')
const screens = chunks
  .filter((chunk) => chunk.isDynamicEntry && !START.includes(sourceOf(chunk)))
  .map((chunk) => {
    const { scripts, styles } = closure(chunk)
    // Leaves out what the start has already loaded. A chunk shared by two screens counts for both,
    // so the lines do not add up to a total.
    const more = (names: Set<string>, had: Set<string>) => sum([...names].filter((name) => !had.has(name)))
    return { name: sourceOf(chunk), script: more(scripts, start.scripts), styles: more(styles, start.styles) }
  })
for (const { name, script, styles } of screens.sort((a, b) => b.script - a.script)) line(script, styles, name)
for (const file of files.keys()) {
  const name = /^(lite\/.+)\.js$/.exec(file)?.[1]
  if (name && !LITE_START.includes(name)) line(sizeOf(file), sizeOf(`${name}.css`), name)
}

const share = sum(start.scripts) / LIMIT
console.log(`\nThe start takes ${Math.round(share * 100)} % of its limit of ${LIMIT / 1000} kB.`)
const liteShare = liteScript / LITE_LIMIT
console.log(`That of the lite front end takes ${Math.round(liteShare * 100)} % of ${LITE_LIMIT / 1000} kB.`)
// Compares the unrounded shares: 90,000 bytes pass, while 90,001 still print as 100 % but fail.
if (share > 1 || liteShare > 1) process.exitCode = 1
