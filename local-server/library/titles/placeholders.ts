import { writeFileSync } from 'node:fs'
import { placeholderOf } from '../artwork/raster.ts'
import { sampleTitles } from '../library.ts'
import { drawingOf } from '../pictures.ts'
import type { Entry } from './entries.ts'

/*
 * Draws every picture of the sample library small and writes down its BlurHash, so that no server has to do it:
 *   npx tsx local-server/library/titles/placeholders.ts
 * To be run when the drawings or the titles change; a test tells when that was forgotten.
 */

const { library } = sampleTitles()
const entries = new Map<string, Entry>()
const refs = new Set<string>()

const collect = (entry: Entry): void => {
  entries.set(entry.item.id, entry)
  const { image, backdrop } = entry.item
  for (const picture of [image, backdrop, ...(entry.extra().cast ?? []).map(({ photo }) => photo)]) {
    if (picture) refs.add(picture.ref)
  }
  entry.children.forEach(collect)
}
library.forEach(collect)

const rows = await Promise.all(
  [...refs].map(async (ref) => {
    const svg = drawingOf(ref, (id) => entries.get(id))
    if (!svg) throw new Error(`no drawing for ${ref}`)
    return `${ref}\t${await placeholderOf(svg)}\n`
  }),
)
writeFileSync(new URL('data/placeholders.tsv', import.meta.url), `ref\thash\n${rows.sort().join('')}`)
console.log(`${rows.length} pictures`)
