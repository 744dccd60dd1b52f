import { filling, type Pieces, pieces } from './pieces.ts'

/*
 * Films as long as one likes from a clip of one minute that ends where it began: the clip's samples are listed again
 * and again, whole as a file or cut into the segments of a stream.
 */

type Bytes = Uint8Array<ArrayBuffer>

/** One picture or one sound track of a clip. */
export interface Track {
  kind: 'video' | 'audio'
  /** The `stsd` box: codec and its parameters. */
  description: Bytes
  width: number
  height: number
  /** Units per second, and units per sample. */
  timescale: number
  step: number
  sizes: number[]
  /** Where each sample starts in `data`, and where the last one ends. */
  offsets: number[]
  data: Bytes
}

/** Streams are cut into pieces of so many seconds, each beginning with a whole picture. */
export const SEGMENT_S = 4

const perSegment = ({ timescale, step }: Track) => (SEGMENT_S * timescale) / step
const samplesIn = ({ timescale, step }: Track, seconds: number) => Math.floor((seconds * timescale) / step + 0.01)

function join(parts: Bytes[]): Bytes {
  const out = new Uint8Array(parts.reduce((sum, { length }) => sum + length, 0))
  let at = 0
  for (const part of parts) {
    out.set(part, at)
    at += part.length
  }
  return out
}

const text = (value: string) => new TextEncoder().encode(value)

/** Whole numbers, most significant byte first. */
function numbers(bytes: 2 | 4 | 8, ...values: number[]): Bytes {
  const out = new Uint8Array(values.length * bytes)
  const view = new DataView(out.buffer)
  for (const [i, value] of values.entries()) {
    if (bytes === 2) view.setUint16(i * 2, value)
    else if (bytes === 4) view.setUint32(i * 4, value)
    else view.setBigUint64(i * 8, BigInt(value))
  }
  return out
}
const u16 = (...values: number[]) => numbers(2, ...values)
const u32 = (...values: number[]) => numbers(4, ...values)
const u64 = (...values: number[]) => numbers(8, ...values)

const box = (type: string, ...parts: Bytes[]): Bytes => {
  const content = join(parts)
  return join([u32(content.length + 8), text(type), content])
}

/** A box that begins with its version and flags. */
const full = (type: string, flags: number, ...parts: Bytes[]) => box(type, u32(flags), ...parts)

const MATRIX = u32(0x10000, 0, 0, 0, 0x10000, 0, 0, 0, 0x40000000)

/** The boxes below a box, by type; the first of each. */
function boxesIn(bytes: Bytes, start = 0): Map<string, Bytes> {
  const found = new Map<string, Bytes>()
  const view = new DataView(bytes.buffer, bytes.byteOffset, bytes.byteLength)
  for (let at = start; at + 8 <= bytes.length; ) {
    const size = view.getUint32(at)
    const type = String.fromCharCode(...bytes.subarray(at + 4, at + 8))
    if (!found.has(type)) found.set(type, bytes.subarray(at, at + size))
    at += Math.max(8, size)
  }
  return found
}

/** Reads a file with a single track, whose samples follow one another. */
export function readTrack(file: Bytes): Track {
  const boxAt = (path: string) =>
    path.split('/').reduce((within, type, i) => boxesIn(within, i ? 8 : 0).get(type) ?? new Uint8Array(), file)
  const uint = (bytes: Bytes, at: number) => new DataView(bytes.buffer, bytes.byteOffset).getUint32(at)
  const media = 'moov/trak/mdia'
  const [mdhd, stts, stsz, tkhd] = [
    boxAt(`${media}/mdhd`),
    boxAt(`${media}/minf/stbl/stts`),
    boxAt(`${media}/minf/stbl/stsz`),
    boxAt('moov/trak/tkhd'),
  ]
  const sizes = Array.from({ length: uint(stsz, 16) }, (_, i) => uint(stsz, 20 + i * 4))
  const offsets = [0]
  for (const size of sizes) offsets.push((offsets.at(-1) ?? 0) + size)
  return {
    kind: boxAt(`${media}/minf/vmhd`).length > 0 ? 'video' : 'audio',
    description: boxAt(`${media}/minf/stbl/stsd`),
    width: uint(tkhd, 84) >>> 16,
    height: uint(tkhd, 88) >>> 16,
    timescale: uint(mdhd, 20),
    step: uint(stts, 20),
    sizes,
    offsets,
    data: boxAt('mdat').subarray(8),
  }
}

/** A stretch of a track's samples, within one round of the clip. */
const stretch = ({ data, offsets, sizes }: Track, from: number, count: number): Bytes => {
  const start = from % sizes.length
  return data.subarray(offsets[start], offsets[start + count])
}

interface Listing {
  /** Boxes that say which samples there are, and where. */
  tables: Bytes[]
  seconds: number
}

function trackBox(track: Track, id: number, { tables, seconds }: Listing): Bytes {
  const { kind, description, timescale, width, height } = track
  const isVideo = kind === 'video'
  return box(
    'trak',
    full(
      'tkhd',
      3,
      u32(0, 0, id, 0, seconds * 1000, 0, 0),
      u16(0, 0, isVideo ? 0 : 0x100, 0),
      MATRIX,
      u32(width << 16, height << 16),
    ),
    box(
      'mdia',
      full('mdhd', 0, u32(0, 0, timescale, seconds * timescale), u16(0x55c4, 0)),
      full('hdlr', 0, u32(0), text(isVideo ? 'vide' : 'soun'), u32(0, 0, 0), text('\0')),
      box(
        'minf',
        isVideo ? full('vmhd', 1, u32(0, 0)) : full('smhd', 0, u32(0)),
        box('dinf', full('dref', 0, u32(1), full('url ', 1))),
        box('stbl', description, ...tables),
      ),
    ),
  )
}

const movieBox = (seconds: number, ...parts: Bytes[]) =>
  box(
    'moov',
    full(
      'mvhd',
      0,
      u32(0, 0, 1000, seconds * 1000, 0x10000),
      u16(0x100, 0),
      u32(0, 0),
      MATRIX,
      u32(0, 0, 0, 0, 0, 0, 99),
    ),
    ...parts,
  )

const TYPE = box('ftyp', text('isom'), u32(0x200), text('isomiso6mp41'))

/** What a player of the stream reads before any segment. */
export function streamHeader(track: Track): Bytes {
  const tables = [full('stts', 0, u32(0)), full('stsc', 0, u32(0)), full('stsz', 0, u32(0, 0)), full('stco', 0, u32(0))]
  const extended = box('mvex', full('trex', 0, u32(1, 1, 0, 0, 0)))
  return join([TYPE, movieBox(0, trackBox(track, 1, { tables, seconds: 0 }), extended)])
}

/** One segment of a film of so many seconds, filled up to `size` bytes. */
export function segment(track: Track, index: number, seconds: number, size = 0): Pieces {
  const { kind, sizes, step } = track
  const from = index * perSegment(track)
  const count = Math.min(perSegment(track), samplesIn(track, seconds) - from)
  const isVideo = kind === 'video'
  const list = Array.from({ length: count }, (_, i) => sizes[(from + i) % sizes.length] ?? 0)
  const fragment = (dataAt: number) =>
    box(
      'moof',
      full('mfhd', 0, u32(index + 1)),
      box(
        'traf',
        full('tfhd', 0x020028, u32(1, step, isVideo ? 0x01010000 : 0x02000000)),
        full('tfdt', 0x01000000, u64(from * step)),
        full('trun', 0x205, u32(count, dataAt, 0x02000000, ...list)),
      ),
    )
  const head = fragment(fragment(0).length + 8)
  const data = stretch(track, from, count)
  const rest = size - head.length - data.length - 16
  const empty = rest > 0 ? [u32(rest + 8), text('free'), ...filling(rest)] : []
  return pieces([head, u32(data.length + 8), text('mdat'), data, ...empty])
}

/** A whole film as one file that can be played from anywhere; `from` seconds of it are left out. */
export function movie(tracks: Track[], seconds: number, from = 0): Pieces {
  const first = Math.floor(from / SEGMENT_S)
  const length = seconds - first * SEGMENT_S
  const chunks = Math.ceil(length / SEGMENT_S)
  const parts = Array.from({ length: chunks }, (_, i) =>
    tracks.map((track) => {
      const before = i * perSegment(track)
      const count = Math.min(perSegment(track), samplesIn(track, length) - before)
      return stretch(track, first * perSegment(track) + before, count)
    }),
  )

  const tables = tracks.map((track) => {
    const { kind, sizes, step } = track
    const [count, each] = [samplesIn(track, length), perSegment(track)]
    const last = count - (chunks - 1) * each
    const runs = last === each || chunks === 1 ? [1, last, 1] : [1, each, 1, chunks, last, 1]
    const keys = Array.from({ length: kind === 'video' ? chunks : 0 }, (_, i) => i * each + 1)
    return [
      full('stts', 0, u32(1, count, step)),
      full('stsc', 0, u32(runs.length / 3, ...runs)),
      full('stsz', 0, u32(0, count), sampleSizes(sizes, first * each, count)),
      ...(kind === 'video' ? [full('stss', 0, u32(keys.length, ...keys))] : []),
    ]
  })

  function head(dataAt: number): Bytes {
    let end = dataAt
    const places: number[][] = tracks.map(() => [])
    for (const chunk of parts) {
      for (const [t, { length: size }] of chunk.entries()) {
        places[t]?.push(end)
        end += size
      }
    }
    const boxes = tracks.map((track, t) => {
      const offsets = full('stco', 0, u32(chunks, ...(places[t] ?? [])))
      return trackBox(track, t + 1, { tables: [...(tables[t] ?? []), offsets], seconds: length })
    })
    return join([TYPE, movieBox(length, ...boxes)])
  }

  const dataAt = head(0).length + 8
  const data = parts.flat()
  const size = data.reduce((sum, { length }) => sum + length, 0)
  return pieces([head(dataAt), u32(size + 8), text('mdat'), ...data])
}

function sampleSizes(sizes: number[], start: number, count: number): Bytes {
  const out = new Uint8Array(count * 4)
  const view = new DataView(out.buffer)
  for (let i = 0; i < count; i++) view.setUint32(i * 4, sizes[(start + i) % sizes.length] ?? 0)
  return out
}
