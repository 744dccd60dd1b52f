import { createHash } from 'node:crypto'
import { readdirSync, readFileSync } from 'node:fs'
import { join, resolve } from 'node:path'
import type { HtmlTagDescriptor, Plugin, Rolldown } from 'vite'
import { chunkOf, ENTRY } from './chunks.ts'
import { pieces } from './pieces.ts'

const RECOVERY = 'src/core/shell/recovery.ts'
const CATALOGUES = { en: 'src/core/i18n/core.en.ts', ru: 'src/core/i18n/core.ru.ts' }
/** What the first screen of a TV needs besides the entry. */
const TV = ['src/core/tv/engine.ts', 'src/core/tv/TvLayout.svelte', 'src/core/shell/SideRail.svelte']

/** A module as the page names it: its address, its style sheets and the modules it cannot start without. */
interface ModuleFiles {
  href: string
  css: string[]
  imports: string[]
}

const link = (rel: string, attrs: Record<string, string>): HtmlTagDescriptor => ({
  tag: 'link',
  attrs: { rel, ...Object.fromEntries(Object.entries(attrs).filter(([, value]) => value)) },
  injectTo: 'head',
})

/** The tagged links and scripts from which the boot loader starts a front end. */
export function pageTags(client: string, filesOf: (module: string) => ModuleFiles): HtmlTagDescriptor[] {
  const entry = filesOf(ENTRY)
  const tv = new Set(TV.flatMap((module) => [filesOf(module).href, ...filesOf(module).imports]))
  for (const href of [entry.href, ...entry.imports]) tv.delete(href)
  return [
    {
      tag: 'script',
      attrs: { type: 'text/orvan-entry', 'data-src': entry.href, 'data-client': client },
      injectTo: 'head',
    },
    ...entry.css.map((href) => link('orvan-style', { href })),
    ...Object.entries(CATALOGUES).map(([locale, module]) =>
      link('orvan-catalogue', { 'data-locale': locale, href: filesOf(module).href }),
    ),
    ...entry.imports.map((href) => link('orvan-preload', { href })),
    ...[...tv].map((href) => link('orvan-preload', { 'data-when': 'tv', href })),
    ...Object.entries(pieces).map(([name, module]) => {
      const { href, css } = filesOf(module)
      const own = css.filter((sheet) => !entry.css.includes(sheet))
      return link('orvan-nav', { 'data-nav': name, 'data-css': own.join(' '), href })
    }),
    link('orvan-recovery', { href: filesOf(RECOVERY).href }),
    // Named by its build it may stay in the browser's cache, so that the next start need not ask for it.
    { tag: 'script', attrs: { src: `lite/boot.js?v=${client.split('+')[1]}` }, injectTo: 'body' },
  ]
}

/** Finds the modules of a finished build by their source files. */
function builtFiles(bundle: Rolldown.OutputBundle, root: string) {
  const chunks = Object.values(bundle).filter((output) => output.type === 'chunk')
  return (module: string): ModuleFiles => {
    const own = chunkOf(chunks, root, module)
    const files = new Set([own.fileName])
    const css = new Set<string>()
    for (const file of files) {
      const chunk = bundle[file]
      if (chunk?.type !== 'chunk') continue
      for (const sheet of chunk.viteMetadata?.importedCss ?? []) css.add(sheet)
      for (const imported of chunk.imports) files.add(imported)
    }
    files.delete(own.fileName)
    return { href: own.fileName, css: [...css], imports: [...files] }
  }
}

/** Writes what the boot loader reads into the page, alike for a build and for the development server. */
export function page(client: string): Plugin {
  let root = ''
  let building = false
  return {
    name: 'orvan-page',
    configResolved(config) {
      root = config.root
      building = config.command === 'build'
    },
    buildStart() {
      if (!building) return
      // Each is loaded by its address, so it keeps a file and its exports' names.
      for (const id of [RECOVERY, ...Object.values(CATALOGUES), ...Object.values(pieces)]) {
        this.emitFile({ type: 'chunk', id: resolve(root, id), preserveSignature: 'strict' })
      }
    },
    transformIndexHtml: {
      order: 'post',
      handler(html, { bundle, server, originalUrl = '/' }) {
        if (bundle) return pageTags(client, builtFiles(bundle, root))
        // The Orvan server marks the page; here the development server stands in for it.
        const base = server?.config.base ?? '/'
        const visitor = originalUrl.startsWith(`${base}p/`)
        return {
          html: html.replace('<body>', `<body id="${visitor ? 'p' : 'h'}">`),
          tags: [
            { tag: 'base', attrs: { href: base }, injectTo: 'head-prepend' },
            ...pageTags(client, (module) => ({ href: module, css: [], imports: [] })),
          ],
        }
      },
    },
  }
}

/** Names a build by what it is made of, so that equal sources are the same build. */
export function buildName(root: string): string {
  const hash = createHash('sha256')
  const add = (path: string) => hash.update(path).update(readFileSync(join(root, path)))
  for (const folder of ['build', 'public', 'src']) {
    const files = readdirSync(join(root, folder), { recursive: true, withFileTypes: true })
    const paths = files
      .filter((file) => file.isFile())
      .map((file) => join(file.parentPath, file.name).slice(root.length + 1))
    paths
      .filter((path) => !path.includes('.test.'))
      .sort()
      .forEach(add)
  }
  for (const file of ['index.html', 'package-lock.json', 'vite.config.ts']) add(file)
  return hash.digest('hex').slice(0, 12)
}
