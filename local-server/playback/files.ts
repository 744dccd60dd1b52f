/*
 * Works out which files stand behind a library title, how long it runs, and what can be skipped in
 * it. A test's change is laid over the library's own facts, so the same functions serve plain and
 * altered titles. Versions are built from one original: the others copy it and replace picture,
 * sound and sometimes length. Markers are computed from a length that the caller passes in, so
 * they can follow the version that really plays. Random draws are keyed by title or series id, not
 * by the moment of the call.
 */
import type { PlaybackMarker } from '#core/api/records.ts'
import type { AudioTrack, MediaFile } from '#library/records.ts'
import type { PlaybackPlan, VersionOrigin, VersionRole } from '#playback/records.ts'
import { randomOf } from '../library/random.ts'
import type { Entry, FileSubtitle } from '../library/titles/entries.ts'

/** One of the files behind a title. */
export interface Version {
  id: string
  role: VersionRole
  origin: VersionOrigin
  label?: string
  seconds: number
  /**
   * Height, width and bitrate are required here, so planning need not cope with gaps; versionsOf
   * fills them when the library has none.
   */
  file: MediaFile & { height: number; width: number; bitrate_per_s: number }
  audio: AudioTrack[]
  subtitles: FileSubtitle[]
}

/** What a test makes of a title. */
export interface Change {
  item_id: string
  seconds?: number
  file?: Partial<MediaFile>
  audio_tracks?: AudioTrack[]
  subtitle_tracks?: FileSubtitle[]
  markers?: PlaybackMarker[]
  /**
   * Counts only beside `markers`. Without them marksOf finds its own offset, and a 0 is left out
   * of the result.
   */
  season_credits_offset_s?: number
  /** Is still being recorded: a stream of unknown length that gets longer. */
  growing?: boolean
  /** The server believes that it plays as it is, and devices cannot decode it. */
  undecodable?: boolean
}

/**
 * A changed length wins over the library's runtime, and a title with neither lasts 3000 s. A
 * changed length of 0 stays 0, since `??` only passes over null and undefined.
 */
export const secondsOf = ({ item }: Entry, change?: Change): number => change?.seconds ?? item.runtime_s ?? 3000

/** The original comes first. */
export function versionsOf(entry: Entry, change?: Change): Version[] {
  const { item } = entry
  const seconds = secondsOf(entry, change)
  // A change replaces a whole track list, but its `file` may hold just a few fields. That is why
  // the next step begins again with the library's file and lays the partial one on top.
  const { file, audio_tracks = [], subtitle_tracks = [] } = { ...entry.extra(), ...change }
  // Recordings are not files yet that a device could open.
  const own = { ...entry.extra().file, ...file, ...(change?.growing && { container: 'ts', versions: 1 }) }
  const original: Version = {
    id: `${item.id}.original`,
    role: 'original',
    origin: 'engine',
    seconds,
    file: { ...own, height: own.height ?? 1080, width: own.width ?? 1920, bitrate_per_s: own.bitrate_per_s ?? 8e6 },
    audio: audio_tracks,
    subtitles: subtitle_tracks,
  }
  // The size follows from length and bitrate: 3000 s at 5,000,000 bit/s make 1,875,000,000 bytes.
  // Each sound track keeps its other fields, such as its language, and becomes stereo AAC.
  const lighter = (bitrate_per_s: number): Pick<Version, 'file' | 'audio'> => ({
    file: {
      container: 'mp4',
      video_codec: 'h264',
      video_range: 'sdr',
      width: 1920,
      height: 1080,
      bit_depth: 8,
      bitrate_per_s,
      size_bytes: Math.round((seconds * bitrate_per_s) / 8),
    },
    audio: audio_tracks.map((track) => ({ ...track, codec: 'aac', channels: 2 })),
  })
  // The order of the spreads matters: `lighter` must come after `original` to replace its file and
  // sound, while the subtitles stay shared. The cut sets its length last, so 3000 s become 3480 s.
  const [copy, cut]: [Version, Version] = [
    {
      ...original,
      id: `${item.id}.1080p`,
      role: 'optimized',
      origin: 'prepared',
      label: '1080p',
      ...lighter(5e6),
    },
    {
      ...original,
      id: `${item.id}.extended`,
      role: 'edition',
      origin: 'sidecar',
      label: 'Extended cut',
      ...lighter(7e6),
      seconds: seconds + 8 * 60,
    },
  ]
  const { versions = 1 } = own
  // A set `has_copy` decides about the copy alone, and the count is asked only without it. A count
  // of 3 then gives all three versions, a count of 2 leaves out the cut.
  return [original, ...((entry.has_copy ?? versions > 1) ? [copy] : []), ...(versions > 2 ? [cut] : [])]
}

/** What can be skipped. The episodes of a series resemble one another, as they do on television. */
export function marksOf(
  { item }: Entry,
  seconds: number,
  { markers: given, season_credits_offset_s }: Partial<Change> = {},
): Pick<PlaybackPlan, 'markers' | 'season_credits_offset_s'> {
  // An empty list is a valid answer too: it means a title with nothing to skip, and nothing is
  // drawn for it.
  if (given) return { markers: given, ...(season_credits_offset_s && { season_credits_offset_s }) }
  // Keyed by the series where there is one, so its episodes share the length of the credits and
  // whether they are known.
  const random = randomOf(`marks ${item.series_id ?? item.id}`)
  const credits = random.whole(item.series_id ? 30 : 150, item.series_id ? 75 : 330)
  const isKnown = random.chance(0.75)
  const markers: PlaybackMarker[] = []
  // Short titles get no credits marker: credits of 60 s need more than 240 s of film. In 3000 s
  // they run from 2940 to the end.
  if (seconds > 4 * credits && isKnown) {
    markers.push({ kind: 'credits', start_s: seconds - credits, end_s: seconds })
  }
  if (!item.series_id || seconds < 300) return { markers }

  // A first episode, or one without a number, has nothing to recap, and 0 then lets the intro
  // count from the very start.
  const recap = random.chance(0.5) && (item.episode_number ?? 1) > 1 ? random.whole(20, 45) : 0
  if (recap) markers.push({ kind: 'recap', start_s: 0, end_s: recap })
  if (random.chance(0.8)) {
    // The start is drawn from the episode's own id and so differs within a series. It counts from
    // the end of the recap: after a recap of 30 s, a draw of 20 puts the intro at 50 s.
    const start_s = recap + randomOf(item.id).whole(5, 90)
    markers.push({ kind: 'intro', start_s, end_s: start_s + random.whole(25, 60) })
  }
  // An episode whose own credits are unknown passes on the usual length of the series' credits
  // instead, counted back from the end.
  return { markers, ...(!isKnown && { season_credits_offset_s: credits }) }
}
