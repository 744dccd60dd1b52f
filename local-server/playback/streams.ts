import type { PlanAudioTrack, PlanRendition } from '#playback/records.ts'
import { codecOf, picture, sound } from './clips.ts'
import { SEGMENT_S, segment, streamHeader, type Track } from './mp4.ts'
import { type Pieces, pieces } from './pieces.ts'

export interface File {
  content: Pieces
  type: string
  /** Had to be converted first. */
  isFresh?: boolean
  /** Picture or sound, not a list of them. */
  isMedia?: boolean
  /** Is converted while it is sent, so that no part of it can be asked for. */
  isLive?: boolean
}

export interface StreamOptions {
  rungs: PlanRendition[]
  /** The one that fits the line: players begin with what is listed first. */
  first: PlanRendition | undefined
  audio: PlanAudioTrack[]
  burned: boolean
  /** How much there is by now, and whether more is coming. */
  length: () => { seconds: number; isGrowing: boolean }
}

/** Nobody gains from more empty bytes than this. */
const HEAVIEST_BPS = 8_000_000

const playlist = (lines: string[]): File => ({
  content: pieces([new TextEncoder().encode(`#EXTM3U\n#EXT-X-VERSION:7\n${lines.join('\n')}\n`)]),
  type: 'application/vnd.apple.mpegurl',
})

/** The files of an HLS stream by name: `master.m3u8`, `v720.m3u8`, `v720/init.mp4`, `v720/0.m4s`, `a1.m3u8` and so on. */
export function createStream({
  rungs,
  first,
  audio,
  burned,
  length,
}: StreamOptions): (name: string) => File | undefined {
  const tracks = new Map<string, { track: Track; size: number }>()
  for (const { height, bitrate_bps } of rungs) {
    const size = (Math.min(bitrate_bps, HEAVIEST_BPS) * SEGMENT_S) / 8
    tracks.set(`v${height}`, { track: picture(height, burned), size })
  }
  for (const [place, { index }] of audio.entries()) tracks.set(`a${index}`, { track: sound(place), size: 0 })
  /** The segment that each track sent last. */
  const sent = new Map<string, number>()

  function master(): File {
    const sounds = audio.map(({ index, title, language = 'und', selected }) => {
      const name = title ?? language
      const isDefault = selected ? 'YES' : 'NO'
      return `#EXT-X-MEDIA:TYPE=AUDIO,GROUP-ID="sound",NAME="${name} ${index}",LANGUAGE="${language}",DEFAULT=${isDefault},AUTOSELECT=YES,CHANNELS="2",URI="a${index}.m3u8"`
    })
    const listed = [...new Set([...(first ? [first] : []), ...rungs.toReversed()])]
    const levels = listed.flatMap(({ height, width = 0, bitrate_bps }) => {
      const codec = codecOf(picture(height, burned))
      const heard = audio.length > 0 ? `CODECS="${codec},mp4a.40.2",AUDIO="sound"` : `CODECS="${codec}"`
      return [`#EXT-X-STREAM-INF:BANDWIDTH=${bitrate_bps},RESOLUTION=${width}x${height},${heard}`, `v${height}.m3u8`]
    })
    return playlist(['#EXT-X-INDEPENDENT-SEGMENTS', ...sounds, ...levels])
  }

  function media(name: string): File {
    const { seconds, isGrowing } = length()
    const count = Math.ceil(seconds / SEGMENT_S)
    const segments = Array.from({ length: count }, (_, i) => [
      `#EXTINF:${Math.min(SEGMENT_S, seconds - i * SEGMENT_S)},`,
      `${name}/${i}.m4s`,
    ])
    return playlist([
      `#EXT-X-TARGETDURATION:${SEGMENT_S}`,
      `#EXT-X-PLAYLIST-TYPE:${isGrowing ? 'EVENT' : 'VOD'}`,
      `#EXT-X-MAP:URI="${name}/init.mp4"`,
      ...segments.flat(),
      ...(isGrowing ? [] : ['#EXT-X-ENDLIST']),
    ])
  }

  return (path) => {
    if (path === 'master.m3u8') return master()
    const [, name = '', rest = ''] = /^([va]\d+)(\.m3u8|\/.+)$/.exec(path) ?? []
    const found = tracks.get(name)
    if (!found) return
    if (rest === '.m3u8') return media(name)
    const { track, size } = found
    const type = track.kind === 'video' ? 'video/mp4' : 'audio/mp4'
    if (rest === '/init.mp4') return { content: pieces([streamHeader(track)]), type }
    const number = Number(/^\/(\d+)\.m4s$/.exec(rest)?.[1] ?? Number.NaN)
    const { seconds } = length()
    if (!(number * SEGMENT_S < seconds)) return
    const before = sent.get(name)
    sent.set(name, number)
    const isFresh = track.kind === 'video' && before !== number && before !== number - 1
    return { content: segment(track, number, seconds, size), type, isFresh, isMedia: true }
  }
}
