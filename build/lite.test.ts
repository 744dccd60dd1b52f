import { resolve } from 'node:path'
import { parse } from 'acorn'
// @ts-expect-error: the package brings no types
import doiuse from 'doiuse'
import postcss from 'postcss'
import ts from 'typescript'
import { expect, test } from 'vitest'
import { buildLite, contentOf, OLDEST } from './lite.ts'

/* The build lowers syntax and adds no functions: what the oldest engines lack must not be there at all. */

const root = resolve(import.meta.dirname, '..')
const files = await buildLite({ root, define: { __CLIENT__: '"web/0.1.0+dev"' } })
const scripts = files.filter((file) => file.type === 'chunk')
const sheets = files.filter(({ fileName }) => fileName.endsWith('.css'))

test.for(scripts)('$fileName is a plain script in the syntax of 2017', ({ code }) => {
  expect(() => parse(code, { ecmaVersion: 2017, sourceType: 'script' })).not.toThrow()
  // A pattern that is too new becomes a call, which parses and then throws.
  expect(code.match(/globalThis|\(\?<[=!]|\\p\{/g)).toBeNull()
})

/** The names in these sources that the library of 2017 does not know. */
function unknownIn2017(sources: string[], extra: Record<string, string>): { file: string; name: string }[] {
  const { config } = ts.readConfigFile(resolve(root, 'tsconfig.json'), ts.sys.readFile)
  const wanted = { ...config.compilerOptions, lib: ['ES2017', 'DOM', 'DOM.Iterable'], types: [] }
  const { options } = ts.convertCompilerOptionsFromJson(wanted, root)
  const host = ts.createCompilerHost(options)
  // Imported types may ask for newer libraries.
  host.readFile = (file) => extra[file] ?? (/lib\.es(201[89]|202|next)/.test(file) ? '' : ts.sys.readFile(file))
  const checked = [...sources, ...Object.keys(extra)]
  const program = ts.createProgram([resolve(root, 'src/globals.d.ts'), ...checked], options, host)
  return checked.flatMap((file) => {
    const source = program.getSourceFile(file)
    return program
      .getSemanticDiagnostics(source)
      .filter(({ messageText }) =>
        /not exist on|Cannot find name/.test(ts.flattenDiagnosticMessageText(messageText, '')),
      )
      .map(({ start = 0, length = 0 }) => ({ file, name: source?.text.slice(start, start + length) ?? '' }))
  })
}

test('the scripts call nothing that came after 2017', { timeout: 120_000 }, () => {
  const sample = resolve(root, 'src/sample.ts')
  const shipped = new Map([[sample, 'export const last = [1].at(-1)']])
  const extra = Object.fromEntries(shipped)
  for (const [file, { code }] of scripts.flatMap(({ modules }) => Object.entries(modules))) {
    if (file.endsWith('.ts')) shipped.set(file, (shipped.get(file) ?? '') + code)
  }
  const sources = [...shipped.keys()].filter((file) => file !== sample)
  // What the build has shaken out of a shared module never runs.
  const found = unknownIn2017(sources, extra).filter(({ file, name }) =>
    new RegExp(`\\b${name}\\b`).test(shipped.get(file) ?? ''),
  )
  expect(found).toEqual([{ file: sample, name: 'at' }])
})

async function unsupportedIn(css: string): Promise<string[]> {
  const found = new Set<string>(css.match(/aspect-ratio|scroll-margin/g))
  const onFeatureUsage = ({ feature, featureData }: { feature: string; featureData: { missing?: string } }) => {
    if (featureData.missing) found.add(feature)
  }
  const browsers = Object.entries(OLDEST).map(([engine, version]) => `${engine} ${version}`)
  // Without these, text only comes a little later, and a long name ends without its dots.
  const ignore = ['css-font-rendering-controls', 'css-line-clamp']
  await postcss(doiuse({ browsers, ignore, onFeatureUsage })).process(css, { from: undefined })
  return [...found]
}

test.for(sheets)('$fileName uses nothing that an old engine lacks', async (sheet) => {
  const sample = 'a:focus-visible{color:red}'
  expect(await unsupportedIn(contentOf(sheet) + sample)).toEqual(['css-focus-visible'])
})
