import { resolve } from 'node:path'
import { normalizePath, type Rolldown } from 'vite'

export const ENTRY = 'src/main.ts'

/** What a signed-in start loads on demand before its first screen stands; each keeps a file of its own. */
export const FIRST_SCREEN = [
  'src/core/i18n/core.en.ts',
  'src/core/boot/profile-gate.svelte.ts',
  'src/core/shell/SideRail.svelte',
  'src/core/shell/BottomNav.svelte',
  'src/core/shell/AvatarButton.svelte',
  'src/library/home/Home.svelte',
]

const idOf = (root: string, module: string) => normalizePath(resolve(root, module))

type Graph = Pick<Rolldown.PluginContext, 'getModuleInfo'>

/** What a module cannot run without and others use too. */
function sharedImports(graph: Graph, module: string): string[] {
  const needed = new Set([module])
  for (const id of needed) for (const imported of graph.getModuleInfo(id)?.importedIds ?? []) needed.add(imported)
  return [...needed].filter((id) => {
    const { importers = [], dynamicImporters = [] } = graph.getModuleInfo(id) ?? {}
    return dynamicImporters.length > 0 || importers.some((importer) => !needed.has(importer))
  })
}

/**
 * Left alone, the bundler gives every shared module a small file, and over HTTP/1.1 each six of them cost a round
 * trip. So the entry's file also takes whatever the first screen shares with others.
 */
export function chunkGroups(root: string): Rolldown.CodeSplittingGroup[] {
  const apart = FIRST_SCREEN.map((module) => idOf(root, module))
  let frame: Set<string> | undefined
  return [
    // Changes seldom, so an update leaves it in the browser's cache.
    { name: 'svelte', test: /node_modules[\\/]svelte[\\/]/, priority: 1 },
    {
      debugName: 'frame',
      name(id, graph) {
        frame ??= new Set([idOf(root, ENTRY), ...apart.flatMap((module) => sharedImports(graph, module))])
        return frame.has(id) && !apart.includes(id) ? 'frame' : null
      },
    },
  ]
}

/** The file by which a module of a finished build is loaded; the entry exports nothing and needs no file in front. */
export function chunkOf(chunks: Rolldown.OutputChunk[], root: string, module: string): Rolldown.OutputChunk {
  const id = idOf(root, module)
  const chunk = chunks.find((each) => (module === ENTRY ? each.moduleIds.includes(id) : each.facadeModuleId === id))
  if (!chunk) throw new Error(`${module} has no file of its own in this build`)
  return chunk
}
