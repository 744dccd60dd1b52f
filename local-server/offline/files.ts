import { createHash } from 'node:crypto'
import type { Entry } from '../library/titles/entries.ts'
import { picture, song, songOf, sound } from '../playback/clips.ts'
import { secondsOf } from '../playback/files.ts'
import { movie } from '../playback/mp4.ts'
import { filling, type Pieces, pieces } from '../playback/pieces.ts'
import { isMusic, type Preset } from './presets.ts'

/** A prepared film ends some minutes after where its viewer is, so that trying things fills no disk; `original` is whole. */
const PREPARED_S = 180

export interface PreparedFile {
  content: Pieces
  type: string
  sha256: string
}

/** Ends an MP4 with a box that players pass over. */
function filledUp(content: Pieces, size: number): Pieces {
  const rest = size - content.size
  if (rest < 8) return content
  const head = Buffer.alloc(8, '    free')
  head.writeUInt32BE(rest)
  return pieces([...content.read(0, content.size), head, ...filling(rest - 8)])
}

const digests = new Map<string, string>()

function described(name: string, content: Pieces, type: string): PreparedFile {
  if (!digests.has(name)) {
    const hash = createHash('sha256')
    for (const piece of content.read(0, content.size)) hash.update(piece)
    digests.set(name, hash.digest('hex'))
  }
  return { content, type, sha256: digests.get(name) as string }
}

/** A file that plays; `size` makes a film heavier than it is, and its viewer has reached `reached_s`. */
export function prepareFile(entry: Entry, { kbps, height = 1080 }: Preset, size = 0, reached_s = 0): PreparedFile {
  const whole = secondsOf(entry)
  if (isMusic(entry)) {
    const [name, small] = [songOf(entry), !!kbps && kbps < 256]
    return described(`${name} ${whole} ${small}`, song(name, whole, { small }), 'audio/mpeg')
  }
  const seconds = kbps ? Math.min(whole, Math.ceil(reached_s) + PREPARED_S) : whole
  const content = filledUp(movie([picture(height), sound(0)], seconds), size)
  return described(`${height} ${seconds} ${size}`, content, 'video/mp4')
}

/** The same file with its last byte changed on the way. */
export function damaged(content: Pieces): Pieces {
  const last = content.size - 1
  const [[byte = 0] = []] = content.read(last, content.size)
  return pieces([...content.read(0, last), Uint8Array.of(~byte)])
}
