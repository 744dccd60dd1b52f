/*
 * Turns a title and a start request into something a session can serve: a plan for the player, an
 * address, and a function that opens the files below that address. The decision about version,
 * mode and tracks is made once, at the start, and everything after it reads that result. Later
 * requests for media come in through `open`, which tells subtitles, the simple conversion, the
 * whole file and the stream apart by path. The film's bytes are made only when a path asks for
 * them.
 */
import type { PlaybackMode, PlaybackStartRequest, RememberedTracks } from '#playback/records.ts'
import type { Entry } from '../library/titles/entries.ts'
import { picture, sound } from './clips.ts'
import { type Change, marksOf, versionsOf } from './files.ts'
import { movie, SEGMENT_S } from './mp4.ts'
import { filling, pieces } from './pieces.ts'
import { type Converter, decide, fitting, type LiteStream } from './plans.ts'
import type { Prepared } from './sessions.ts'
import { createStream, type File } from './streams.ts'
import { type SubtitleFormat, subtitleFile, subtitleTypes } from './subtitles.ts'

/** What a profile chose for a title. */
export interface Choice {
  version?: string | undefined
  tracks?: RememberedTracks
}

export interface FilmOptions {
  /**
   * `since` is in milliseconds on the same clock as `now`; a growing recording measures its length
   * from it.
   */
  change?: (Change & { since: number }) | undefined
  choice: Choice
  converter: Converter
  lite_stream: LiteStream
  /** Where the profile stopped watching. */
  resume_s: number
  now: () => number
}

/** Of a line that nobody has measured yet. */
const ASSUMED_BPS = 4_000_000

/**
 * The star holds the place of the session's id, which does not exist yet at this point. A mode
 * that is absent here gets the stream's playlist.
 */
const addresses: Partial<Record<PlaybackMode, string>> = { direct: 'f/*/film.mp4', progressive: 's/*/simple.mp4' }

/** Makes a film or an episode ready to be played. */
export function prepareFilm(
  entry: Entry,
  request: PlaybackStartRequest,
  { change, choice, converter, lite_stream, resume_s, now }: FilmOptions,
): Prepared {
  // What the profile and the rules say comes after the request, so it wins over fields of the same
  // name in it.
  const { plan, version, rungs, audio, burned } = decide(versionsOf(entry, change), {
    ...request,
    remembered: choice.tracks,
    version: choice.version,
    converter,
    lite_stream,
  })
  const { seconds } = version
  // A requested start of 0 counts and beats the resume position. In progressive mode the result
  // then moves to a segment's start strictly before it: 10 s becomes 8 s, and exactly 8 s becomes
  // 4 s, while 0 stays 0.
  const wanted = Math.min(request.start_s ?? resume_s, seconds)
  // A conversion can only begin at a key frame, and takes the one before.
  const start_s = plan.mode === 'progressive' ? Math.max(0, Math.ceil(wanted / SEGMENT_S) - 1) * SEGMENT_S : wanted

  // A function rather than a number, because a recording has another length at each call. Ten
  // seconds after the change it is 12 + 4 * 2 = 20 s.
  const length = () => {
    if (!change?.growing) return { seconds, isGrowing: false }
    // A recording begins with three segments and gets one more every four seconds.
    return { seconds: 12 + 4 * Math.floor((now() - change.since) / 4000), isGrowing: true }
  }
  // The assumed bandwidth stands before the request, so a bandwidth that the player sends replaces
  // it.
  const stream = createStream({
    rungs,
    first: fitting(rungs, { bandwidth_bps: ASSUMED_BPS, ...request }),
    audio: plan.audio_tracks,
    burned,
    length,
  })
  const tracks = [picture(rungs[0]?.height ?? version.file.height, burned)]
  // Silent films exist.
  if (version.audio.length > 0) tracks.push(sound(audio))
  const whole = (from: number): File => ({
    content: movie(tracks, seconds, from),
    type: 'video/mp4',
    isMedia: true,
  })
  /** Read in many parts. */
  let film: File | undefined

  // The plan's own fields come first and are then overridden. A growing recording reports a
  // duration of 0, and a subtitle track that is no separate file gets an empty address.
  return {
    kind: 'video',
    seconds,
    url: addresses[plan.mode] ?? 's/*/master.m3u8',
    plan: {
      ...plan,
      start_s,
      duration_s: change?.growing ? 0 : seconds,
      ...marksOf(entry, seconds, change),
      subtitle_tracks: plan.subtitle_tracks.map((track) => ({
        ...track,
        url: track.delivery === 'sidecar' ? `f/*/subtitles/${track.index}.${track.format}` : '',
      })),
    },
    open(path, query) {
      // Any other path leaves `index` undefined, which turns into NaN and equals no track, so the
      // search finds nothing and the later cases get their turn.
      const [, index, format = ''] = /^subtitles\/(\d+)\.(\w+)$/.exec(path) ?? []
      const track = plan.subtitle_tracks.find((each) => each.index === Number(index))
      if (track) {
        const text = subtitleFile(format as SubtitleFormat, track.language ?? '', seconds)
        return { content: pieces([new TextEncoder().encode(text)]), type: subtitleTypes[format as SubtitleFormat] }
      }
      if (path === 'simple.mp4') {
        // Without `t` the conversion begins where the plan does. A `t` that is no number becomes
        // NaN, fails both comparisons and opens nothing, as does one at or past the end.
        const from = Number(query.get('t') ?? start_s)
        return from >= 0 && from < seconds ? { ...whole(from), isLive: true } : undefined
      }
      if (path !== 'film.mp4') return stream(path)
      // Kept for the session, so that the many partial reads of one player do not build the film
      // again. The undecodable one keeps its type and is filled with bytes that are no film.
      film ??= change?.undecodable ? { ...whole(0), content: pieces(filling(200_000)) } : whole(0)
      return film
    },
  }
}
