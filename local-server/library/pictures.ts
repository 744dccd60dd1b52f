/*
 * Turns a picture reference into an SVG drawing, and a drawing into JPEG or PNG bytes of a given
 * width. Finished pictures stay in a map that the whole process shares, and the `draw` callback
 * runs when that map has nothing for the reference and width.
 */
import type { ItemKind } from '#core/api/records.ts'
import { band, portrait } from './artwork/portrait.ts'
import { backdrop, cover, logo, poster } from './artwork/poster.ts'
import { toJpeg, toPng } from './artwork/raster.ts'
import type { Collections } from './collections.ts'
import type { Entry } from './titles/entries.ts'
import { isWoman } from './titles/people.ts'

/** The drawing behind a picture reference such as `salt-road.poster`. */
export function drawingOf(
  ref: string,
  find: (id: string) => Entry | undefined,
  collections?: Collections,
): string | undefined {
  // Splitting at the last dot keeps dots within a name: `A. B. Trio.band3` gives the id `A. B.
  // Trio` and the kind `band3`.
  const dot = ref.lastIndexOf('.')
  const [id, kind] = [ref.slice(0, dot), ref.slice(dot + 1)]
  if (kind === 'face') return portrait(id, isWoman(id))
  if (id.startsWith('studio:')) return logo({ seed: id, title: id.slice('studio:'.length) })
  if (/^band\d$/.test(kind)) return band(id, Number(kind.at(-1)))
  if (kind === 'collection') {
    const design = collections?.design(id)
    return design && poster(design)
  }
  // The kinds above work without an entry and must be settled before this lookup, which gives up
  // on an unknown id.
  const entry = find(id)
  if (!entry) return
  const { item, scene, art, language } = entry
  const design = { seed: art, title: item.name, scene }
  if (kind === 'poster')
    return poster({ ...design, credit: entry.extra().directors?.[0]?.name ?? byline[language][item.kind] ?? '' })
  if (kind === 'cover') return cover({ ...design, credit: item.artists?.[0]?.name ?? '' })
  if (kind === 'logo') return logo(design)
  const [, part] = /^still(\d)$/.exec(kind) ?? []
  // Variant 0 belongs to the backdrop, so stills move up by one: `still0` is variant 1 and
  // `still3` is variant 4.
  if (kind === 'backdrop' || part) return backdrop(design, part ? Number(part) + 1 : 0)
}

const byline: Record<Entry['language'], Partial<Record<ItemKind, string>>> = {
  en: { series: 'The series' },
  ru: { series: 'Сериал' },
}

/** Drawn pictures by reference and width; they look the same for every server of this process. */
const drawn = new Map<string, Promise<Buffer>>()
const MOST = 4000

export async function pictureOf(
  ref: string,
  width: number,
  draw: () => string | undefined,
): Promise<Response | undefined> {
  const key = `${ref} ${width}`
  const isLogo = ref.endsWith('.logo')
  let picture = drawn.get(key)
  if (!picture) {
    const svg = draw()
    if (!svg) return
    picture = isLogo ? toPng(svg, width) : toJpeg(svg, width)
    // The promise is stored before it settles, so requests arriving meanwhile share one rendering.
    drawn.set(key, picture)
    // A map iterates in order of insertion, so the picture stored first goes first, however
    // recently it was asked for.
    for (const oldest of drawn.keys()) if (drawn.size > MOST) drawn.delete(oldest)
  }
  return new Response(new Uint8Array(await picture), {
    headers: { 'Content-Type': isLogo ? 'image/png' : 'image/jpeg', 'Cache-Control': 'private, max-age=86400' },
  })
}
