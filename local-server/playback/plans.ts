/*
 * Works out how a title plays on a device: which version, which sound and subtitles, and how much
 * of it has to be converted. Everything goes through decide, which compares the versions by what
 * keeps them from playing as they are, picks the tracks, and collects the causes for the version
 * it settled on. Those causes then drive the rest: none means the file itself, causes of sound
 * alone mean the picture is copied, and others lead to one quality or a ladder of them. Nothing is
 * stored between calls, and the addresses of subtitles stay empty for the session to fill in.
 */
import type { MediaCaps } from '#core/media/records.ts'
import type {
  PlanAudioTrack,
  PlanRendition,
  PlanSubtitleTrack,
  PlanVersion,
  PlaybackMode,
  PlaybackPlan,
  PlaybackStartRequest,
  RememberedTrack,
  RememberedTracks,
  ServerMessage,
} from '#playback/records.ts'
import type { Version } from './files.ts'

/** Who converts films: the adaptive converter, or the media server at one quality. */
export type Converter = 'adaptive' | 'engine'

/** How a converted film reaches the lite front end. */
export type LiteStream = 'progressive' | 'hls'

export interface Wishes extends PlaybackStartRequest {
  /** What the profile chose for this title before. */
  remembered?: RememberedTracks | undefined
  /** The version the viewer wants. */
  version?: string | undefined
  /**
   * With engine a converted film has a single quality; with adaptive it can have the whole ladder,
   * unless subtitles must be drawn in.
   */
  converter: Converter
  lite_stream?: LiteStream
}

/**
 * Highest first, and it has to stay so: fitting takes the first rung that fits and falls back to
 * the last as the smallest.
 */
const ladder = [
  { height: 1080, width: 1920, bitrate_bps: 6_000_000 },
  { height: 720, width: 1280, bitrate_bps: 2_500_000 },
  { height: 480, width: 854, bitrate_bps: 900_000 },
].map((rung): PlanRendition => ({ ...rung, quality: `${rung.height}p` }))

/** Pictures are drawn into the film at this height only. */
const BURNED_HEIGHT = 720

const ranges = { hdr10: 'HDR10', hdr10_plus: 'HDR10+', hlg: 'HLG', dolby_vision: 'Dolby Vision' }

const cause = (name: string, params?: ServerMessage['params']): ServerMessage => ({
  message_key: `playback.cause.${name}`,
  ...(params && { params }),
})
/**
 * Compares the whole key, so a name that merely begins like another does not match.
 */
const isOneOf = (names: string[], { message_key }: ServerMessage) =>
  names.some((name) => message_key === `playback.cause.${name}`)

/** Why a device could not play a file as it is. */
function misfits({ file, audio }: Version, track: number, device: MediaCaps, bandwidth = 0): ServerMessage[] {
  const { container = '', video_codec = '', video_range = 'sdr', height, bitrate_per_s } = file
  // When the file has no such track, the device's own first codec is assumed, so that missing
  // sound is no cause for converting.
  const { codec = '', channels = 2 } = audio[track] ?? { codec: device.audio_codecs[0] }
  // A device that leaves these out is taken to manage 2160 lines, two channels and no HDR.
  const { max_height = 2160, max_audio_channels = 2, hdr = [] } = device
  // HDR10+ asks no more of a device than HDR10 does.
  const shown = { sdr: '', hdr10: 'hdr10', hdr10_plus: 'hdr10', hlg: 'hlg', dolby_vision: 'dolby_vision' }[video_range]
  const causes: ServerMessage[] = []
  if (!device.containers.includes(container)) causes.push(cause('container', { container: container.toUpperCase() }))
  if (!device.video_codecs.includes(video_codec)) {
    causes.push(cause('video_codec', { codec: video_codec.toUpperCase() }))
  }
  if (video_range !== 'sdr' && !hdr.includes(shown)) causes.push(cause('video_range', { range: ranges[video_range] }))
  if (height > max_height) causes.push(cause('resolution', { height, max: max_height }))
  // Without a known bandwidth the bitrate is no obstacle. A file of 7,000,000 bits on a line of
  // 3,000,000 gives the cause with 7000 and 3000 kbps.
  if (bandwidth && bitrate_per_s > bandwidth) {
    const [bitrate_kbps, bandwidth_kbps] = [bitrate_per_s / 1000, bandwidth / 1000].map(Math.round)
    causes.push(cause('bitrate', { bitrate_kbps: bitrate_kbps ?? 0, bandwidth_kbps: bandwidth_kbps ?? 0 }))
  }
  // Any sound but the first has to be converted for, even when the device knows its codec.
  if (track > 0) causes.push(cause('audio_track'))
  // A codec that must change anyway hides the number of channels, so at most one of these two
  // causes is given.
  if (!device.audio_codecs.includes(codec)) causes.push(cause('audio_codec', { codec: codec.toUpperCase() }))
  else if (channels > max_audio_channels) causes.push(cause('audio_channels', { channels, max: max_audio_channels }))
  return causes
}

/** Tracks are numbered as in the file: the picture, the sounds, the subtitles. */
const audioIndex = (place: number) => place + 1
/**
 * Counting goes on after the sounds: with two of them, the first subtitles are 2 + 1 + 0 = 3.
 */
const subtitleIndex = ({ audio }: Version, place: number) => audio.length + 1 + place

const isPicture = (codec: string) => codec === 'hdmv_pgs_subtitle'
const formats = { subrip: 'srt', webvtt: 'vtt', ass: 'ass', hdmv_pgs_subtitle: '' } as const

/**
 * The order of the languages decides, not that of the tracks: a track in the second language is
 * taken only when there is none in the first.
 */
const ofLanguage = <T extends { language?: string }>(tracks: T[], languages: string[] = []): T | undefined =>
  languages.flatMap((language) => tracks.find((track) => track.language === language) ?? [])[0]

/** The place of a track that was chosen before; in another episode its language may have another one. */
function recalled(tracks: { language?: string }[], { index, language }: RememberedTrack, first: number) {
  // The remembered number counts when a track is there and its language agrees, or when no
  // language was remembered. Otherwise the first track in that language is taken, and undefined
  // lets the caller go on to its next rule. For sound, where first is 1, index 2 means tracks[1].
  const there = tracks[index - first]
  const found = there && (!language || there.language === language) ? index - first : undefined
  return found ?? tracks.flatMap((track, place) => (language && track.language === language ? place : []))[0]
}

/**
 * Gives a place from zero, while audio_index counts from one. The first rule with a result wins:
 * the track asked for if it exists, the remembered one, the languages of the profile, the first
 * track.
 */
function chooseAudio({ audio }: Version, { audio_index, remembered, audio_langs }: Wishes): number {
  if (audio_index !== undefined && audio[audio_index - 1]) return audio_index - 1
  const before = remembered?.audio && recalled(audio, remembered.audio, audioIndex(0))
  if (before !== undefined) return before
  // Tracks with a title do not compete by language; they are reached by request, by memory or as
  // the first track.
  const plain = audio.filter(({ title }) => !title)
  // A file without sound finds nothing and gets -1, which is raised to 0; misfits copes with a
  // place that holds no track.
  return Math.max(0, audio.indexOf(ofLanguage(plain, audio_langs) ?? audio[0] ?? {}))
}

/** At most two, the main one first. */
function chooseSubtitles(version: Version, spoken: string | undefined, wishes: Wishes): number[] {
  const { subtitles } = version
  const exists = (index: number) => subtitles.some((_, place) => subtitleIndex(version, place) === index)
  // Remembered subtitles that have no counterpart in this version drop out of the list.
  const before = wishes.remembered?.subtitles.flatMap(
    (each) => recalled(subtitles, each, subtitleIndex(version, 0)) ?? [],
  )
  const asked = wishes.subtitle_indexes ?? before?.map((place) => subtitleIndex(version, place))
  // An empty list is an answer too and means no subtitles, so the languages below are not
  // consulted. Numbers that do not exist go first, so they take up neither of the two places.
  if (asked) return asked.filter(exists).slice(0, 2)
  // Nobody reads along in the language that is spoken.
  if (!wishes.subtitle_langs?.length || wishes.subtitle_langs[0] === spoken) return []
  // Picture subtitles are passed over because showing them would force the whole film to be
  // converted without anybody having asked for them.
  const found = ofLanguage(
    subtitles.filter(({ forced, codec }) => !forced && !isPicture(codec)),
    wishes.subtitle_langs,
  )
  return found ? [subtitleIndex(version, subtitles.indexOf(found))] : []
}

/** How a film is going to play. */
export interface Decision {
  version: Version
  /** Of what the stream consists; of the file itself when empty. */
  rungs: PlanRendition[]
  /** The place of the sound that is heard. */
  audio: number
  /** Subtitles are in the picture. */
  burned: boolean
  /**
   * The part of a plan that follows from the versions and the wishes alone.
   */
  plan: Pick<
    PlaybackPlan,
    | 'mode'
    | 'reason'
    | 'causes'
    | 'audio_tracks'
    | 'subtitle_tracks'
    | 'rendition'
    | 'renditions'
    | 'ladder'
    | 'original_audio_converted'
    | 'versions'
    | 'version_id'
    | 'version_choice'
  >
}

/**
 * Converting the sound cures these, and the picture can be copied.
 */
const SOUND = ['audio_codec', 'audio_channels', 'audio_track']
/**
 * These rule out copying the picture, whatever the viewer prefers. Causes in neither list, such as
 * bitrate, give way to prefer_original.
 */
const PICTURE = ['video_codec', 'video_range', 'resolution', 'image_subtitles']

/**
 * The order matters: the version comes first, then its tracks, then the causes, since the
 * subtitles depend on the language spoken and the causes on both kinds of track.
 */
export function decide(versions: Version[], wishes: Wishes): Decision {
  const { device, bandwidth_bps } = wishes
  // The sound is chosen anew for each version, because their tracks may differ in order and codec.
  const causesOf = (version: Version) => misfits(version, chooseAudio(version, wishes), device, bandwidth_bps)
  /** 0: plays as it is, 1: only its sound must change, 2: everything. */
  const effort = (version: Version) => {
    const causes = causesOf(version)
    return causes.length === 0 ? 0 : causes.every((each) => isOneOf(SOUND, each)) ? 1 : 2
  }
  const chosen = versions.find(({ id }) => id === wishes.version)
  // An edition is considered only when it was chosen. The sort keeps the given order among
  // versions of equal effort, and it works on the filtered copy, so the list of versions in the
  // plan is not rearranged.
  const [version = chosen] = versions
    .filter((each) => (chosen ? each === chosen : each.role !== 'edition'))
    .sort((a, b) => effort(a) - effort(b))
  if (!version) throw new Error('a title without a file')

  const audio = chooseAudio(version, wishes)
  const shown = chooseSubtitles(version, version.audio[audio]?.language, wishes)
  // The lite front end draws no subtitles itself.
  const mustBurn = (codec: string) => wishes.lite === true || isPicture(codec)
  const burned = version.subtitles.some(
    ({ codec }, place) => mustBurn(codec) && shown.includes(subtitleIndex(version, place)),
  )
  const { file } = version
  // Matters to the lite front end alone. The limits themselves still pass: 30 frames are fine, 31
  // are not.
  const isHeavy = file.bitrate_per_s > 8e6 || file.bit_depth === 10 || (file.frame_rate ?? 0) > 30
  const causes = [
    ...causesOf(version),
    ...(wishes.force_transcode ? [cause('quality_chosen')] : []),
    ...(burned ? [cause('image_subtitles')] : []),
    ...(wishes.lite && isHeavy ? [cause('lite_limits')] : []),
  ]

  const original: PlanRendition = {
    height: file.height,
    width: file.width,
    bitrate_bps: file.bitrate_per_s,
    quality: 'original',
    resolution_class: `${file.height}p`,
  }
  // At least 480, so that a small film still has a rung: 360 lines give 480, and 800 lines give
  // the rungs of 720 and 480.
  const largest = Math.max(480, Math.min(file.height, device.max_height ?? file.height))
  const renditions = ladder.filter(({ height }) => (burned ? height === BURNED_HEIGHT : height <= largest))
  const soundMisfits = causes.some((each) => isOneOf(SOUND, each))
  const pictureFits = !causes.some((each) => isOneOf(PICTURE, each))
  // Sound causes alone allow a copy. With prefer_original a slow line is overlooked as well: eac3
  // sound and too high a bitrate then mean new sound under the old picture, instead of a full
  // conversion.
  const copied = pictureFits && (wishes.prefer_original || causes.every((each) => isOneOf(SOUND, each)))
  const plan = {
    causes,
    audio_tracks: audioTracks(version, audio),
    subtitle_tracks: subtitleTracks(version, shown, mustBurn),
    renditions,
    ladder: [original, ...renditions],
    ...(soundMisfits && pictureFits && { original_audio_converted: true }),
    versions: versions.map((each) => versionView(each, effort(each) > 0)),
    version_id: version.id,
    ...(chosen && { version_choice: chosen.id }),
  }
  // One rendition is named when there is nothing to switch between; with several rungs it is left
  // out.
  const decided = (mode: PlaybackMode, reason: string, rungs: PlanRendition[]): Decision => ({
    version,
    audio,
    burned,
    rungs,
    plan: {
      ...plan,
      mode,
      reason: { message_key: `playback.reason.${reason}` },
      ...(rungs.length < 2 && { rendition: rungs[0] ?? original }),
    },
  })

  // The reason speaks of a lighter version when that was picked for the viewer, not when the
  // viewer chose it.
  if (causes.length === 0)
    return decided('direct', version.role === 'original' || chosen ? 'direct' : 'lighter_version', [])
  const single = [fitting(renditions, wishes) ?? []].flat()
  // Leaves before the converter is looked at, so the causes and track deliveries below do not
  // apply to the lite front end.
  if (wishes.lite) return decided(wishes.lite_stream === 'hls' ? 'hls_engine' : 'progressive', 'lite', single)

  const isAdaptive = wishes.converter === 'adaptive' && !burned
  // The plan holds this same array, so the cause reaches the viewer. It must come after copied was
  // worked out, or a film that needs new sound alone would no longer count as one.
  if (wishes.converter === 'engine') causes.push(cause('rendvik_unavailable'))
  const mode = isAdaptive ? 'hls_rendvik' : 'hls_engine'
  if (isAdaptive) for (const track of plan.audio_tracks) track.delivery = 'in_stream'
  if (copied) return decided(mode, 'remux_audio', [original])
  if (isAdaptive) return decided(mode, 'adaptive', renditions)
  return decided(mode, burned ? 'engine_burn_in' : 'engine', single)
}

/** The height that was asked for or the next lower one; without a wish, what the connection carries. */
export function fitting(
  rungs: PlanRendition[],
  { rendition_height, bandwidth_bps }: Pick<PlaybackStartRequest, 'rendition_height' | 'bandwidth_bps'>,
): PlanRendition | undefined {
  // A height that was asked for sets the bandwidth aside. Otherwise a fifth of the line is kept
  // spare: 5,000,000 bits leave 4,000,000, which carries 720p at 2,500,000 but not 1080p.
  const fits = ({ height, bitrate_bps }: PlanRendition) =>
    rendition_height ? height <= rendition_height : !bandwidth_bps || bitrate_bps < bandwidth_bps * 0.8
  // When even the smallest is too much, the smallest is sent.
  return rungs.find(fits) ?? rungs.at(-1)
}

const audioTracks = ({ audio }: Version, selected: number): PlanAudioTrack[] =>
  audio.map(({ codec = 'aac', ...track }, place) => ({
    ...track,
    index: audioIndex(place),
    codec,
    delivery: 'in_file',
    selected: place === selected,
  }))

/** Their addresses belong to a session and are filled in there. */
const subtitleTracks = (version: Version, shown: number[], mustBurn: (codec: string) => boolean): PlanSubtitleTrack[] =>
  version.subtitles.map(({ codec, language, title, forced = false }, place) => {
    // Pictures that are not shown get the delivery none, since they exist only as part of the
    // film's picture; text can be fetched beside the film at any time.
    const index = subtitleIndex(version, place)
    const selected = shown.includes(index)
    return {
      index,
      codec,
      kind: isPicture(codec) ? 'image' : 'text',
      delivery: mustBurn(codec) ? (selected ? 'burned' : 'none') : 'sidecar',
      format: formats[codec],
      forced,
      default: place === 0,
      selected,
      url: '',
      ...(language && { language }),
      ...(title && { title }),
    }
  })

/**
 * HDR10+ is reported as hdr10, in line with how misfits treats it. Absent labels and sizes are
 * left out instead of being sent empty.
 */
function versionView({ id, role, origin, label, file }: Version, needs_transcode: boolean): PlanVersion {
  const { video_range = 'sdr', size_bytes, height } = file
  return {
    id,
    role,
    origin,
    resolution_class: `${height}p`,
    needs_transcode,
    ...(label && { label }),
    ...(size_bytes && { size_bytes }),
    ...(video_range !== 'sdr' && { video_range: video_range === 'hdr10_plus' ? 'hdr10' : video_range }),
  }
}
