/*
 * Draws artwork of the sample library and checks it as SVG, as stored blurhash placeholders, as
 * JPEG bytes and as set type. Before a test runs, the tree of entries is flattened into a map by
 * id, children included, and `draw` resolves references against that map.
 */
import { decode } from 'blurhash'
import { expect, test } from 'vitest'
import { placeholderOf, toJpeg } from './artwork/raster.ts'
import { breakLines, outline, widthOf } from './artwork/type.ts'
import { sampleTitles } from './library.ts'
import { drawingOf } from './pictures.ts'
import { randomOf } from './random.ts'
import type { Entry } from './titles/entries.ts'

const entries = new Map<string, Entry>()
const enter = (entry: Entry): void => {
  entries.set(entry.item.id, entry)
  entry.children.forEach(enter)
}
sampleTitles().library.forEach(enter)
const draw = (ref: string) => drawingOf(ref, (id) => entries.get(id))

test('every scene that a title names can be drawn, without holes', () => {
  // A later entry replaces an earlier one of the same scene, so one title stands for each scene.
  const scenes = new Map([...entries.values()].map((entry) => [entry.scene, entry]))
  const broken = [...scenes.values()].flatMap(({ item }) =>
    [item.image, item.backdrop]
      .flatMap((picture) => picture?.ref ?? [])
      .filter((ref) => !/^<svg(?!.*(NaN|undefined|Infinity))/s.test(draw(ref) ?? '')),
  )
  expect(scenes.size).toBeGreaterThan(100)
  expect(broken).toEqual([])
})

test('the stored placeholders still look like their pictures', async () => {
  const pictures = [...entries.values()].flatMap(({ item }) => item.image ?? [])
  // The fixed seed picks the same 24 pictures on every run, as long as the list stays the same.
  for (const { ref, placeholder } of randomOf('sample').some(pictures, 24)) {
    const [stored, fresh] = [placeholder ?? '', await placeholderOf(draw(ref) ?? '')].map((hash) => decode(hash, 6, 6))
    // Decoding gives four values per pixel, but alpha is equal on both sides and adds nothing,
    // hence the division by three channels: the summed difference must stay below 432.
    const apart = stored?.reduce((sum, value, i) => sum + Math.abs(value - (fresh?.[i] ?? 0)), 0) ?? 0
    expect(apart / (6 * 6 * 3), `${ref}: run placeholders.ts again`).toBeLessThan(4)
  }
})

test('pictures come in the width that was asked for', async () => {
  const bytes = await toJpeg(draw('nosferatu.poster') ?? '', 280)
  // The start-of-frame segment holds height and width.
  const frame = bytes.indexOf(Buffer.from([0xff, 0xc0]))
  // After the two marker bytes come two of length and one of precision, which puts the height at 5
  // and the width at 7.
  expect([bytes.readUInt16BE(frame + 7), bytes.readUInt16BE(frame + 5)]).toEqual([280, 420])
})

test('titles are set in both alphabets, and broken into even lines', () => {
  const style = { weight: 700, size: 40 } as const
  expect(outline('Ёж и Jørgen', 0, 40, style)).toMatch(/^M[-\d. MLQCZ]+$/)
  expect(widthOf('Ёлка', style)).toBeGreaterThan(widthOf('Ёл', style))
  expect(breakLines('The man who carried the lighthouse home', 3)).toHaveLength(3)
  expect(breakLines('Salt', 4)).toEqual(['Salt'])
})
