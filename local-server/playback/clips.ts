import { readFileSync } from 'node:fs'
import { join } from 'node:path'
import { hashOf } from '../library/random.ts'
import type { Entry } from '../library/titles/entries.ts'
import { readTrack, type Track } from './mp4.ts'
import { type Pieces, pieces } from './pieces.ts'

/** The sample clips; every title of the library plays one of them, as long as it is itself. */
const read = (name: string) => new Uint8Array(readFileSync(join(import.meta.dirname, '../media', name)))

const tracks = new Map<string, Track>()

function track(name: string): Track {
  const known = tracks.get(name) ?? readTrack(read(`${name}.mp4`))
  tracks.set(name, known)
  return known
}

/** `subtitled` has its lines in the picture. */
export const picture = (height: number, subtitled = false): Track =>
  track(subtitled ? 'film-720-subtitled' : `film-${height >= 1080 ? 1080 : height >= 720 ? 720 : 480}`)

/** Neighbouring tracks of a film sound different. */
export const sound = (index: number): Track => track(`sound-${index % 2 ? 2 : 1}`)

/** `avc1.64001f`, as players want to know it before they load anything. */
export function codecOf({ kind, description }: Track): string {
  if (kind === 'audio') return 'mp4a.40.2'
  const at = description.findIndex((_, i) => String.fromCharCode(...description.subarray(i, i + 4)) === 'avcC')
  return `avc1.${Buffer.from(description.subarray(at + 5, at + 8)).toString('hex')}`
}

const FRAME_S = 0.024
/** The last chord, which follows the part that goes round. */
const END_S = 6

const songs = ['harbour', 'lantern', 'tide', 'orchard', 'kettle'] as const
export type Song = (typeof songs)[number]

const moods: Record<string, Song[]> = {
  Ambient: ['tide'],
  Classical: ['lantern', 'orchard'],
  Folk: ['orchard', 'harbour'],
  Jazz: ['kettle'],
  Soul: ['kettle', 'harbour'],
  Blues: ['kettle'],
}

export function songOf({ item, genres }: Entry): Song {
  const fitting = moods[genres[0] ?? ''] ?? songs
  return fitting[hashOf(item.id) % fitting.length] ?? 'harbour'
}

/** Kilobits per second of the music as it is, and for slow lines. */
export const MUSIC_KBPS = { whole: 64, small: 24 }

const music = new Map<string, Uint8Array<ArrayBuffer>>()

/** A piece that lasts as long as wanted and comes to its end, without its first `from` seconds. */
export function song(name: Song, seconds: number, { from = 0, small = false } = {}): Pieces {
  const file = `${name}${small ? '-small' : ''}.mp3`
  const all = music.get(file) ?? read(file)
  music.set(file, all)
  const frame = (FRAME_S * 1000 * (small ? MUSIC_KBPS.small : MUSIC_KBPS.whole)) / 8
  const end = all.length - (END_S / FRAME_S) * frame
  const wanted = Math.round(Math.max(0, seconds - from) / FRAME_S) * frame
  const parts: Uint8Array<ArrayBuffer>[] = [all.subarray(Math.max(end, all.length - wanted))]
  for (let left = wanted - (all.length - end); left > 0; left -= end) {
    parts.unshift(all.subarray(Math.max(0, end - left), end))
  }
  return pieces(parts)
}
