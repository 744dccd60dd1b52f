/*
 * Lists the qualities a title can be downloaded in and works out, for one title and one device,
 * how large each would be and whether it can be offered. Music and video have separate lists,
 * chosen by the kind of the entry. Sizes are summed over the leaves, the single files behind a
 * title, and one preset is suggested as the default.
 */
import type { MediaCaps } from '#core/media/records.ts'
import type { OfflinePresets, PresetOffer } from '#offline/records.ts'
import type { Entry } from '../library/titles/entries.ts'
import { secondsOf, versionsOf } from '../playback/files.ts'

export interface Preset {
  id: string
  /** Absent for the file as it is. */
  kbps?: number
  /** Of the picture; absent for music and for the file as it is. */
  height?: number
  /** What the device has to decode. */
  codec?: string
}

/**
 * The order counts: when the usual default is not offered, offer suggests the first one that is.
 */
const VIDEO: Preset[] = [
  { id: 'data_saver', kbps: 1628, height: 480, codec: 'h264' },
  { id: 'phone', kbps: 4160, height: 720, codec: 'h264' },
  { id: 'tablet', kbps: 8192, height: 1080, codec: 'h264' },
  { id: 'compact_hd', kbps: 4160, height: 1080, codec: 'hevc' },
  { id: 'av1', kbps: 2628, height: 1080, codec: 'av1' },
  { id: 'tv_4k', kbps: 20_640, height: 2160, codec: 'hevc' },
  { id: 'original' },
]

const AUDIO: Preset[] = [
  { id: 'audio_original' },
  { id: 'audio_high', kbps: 256, codec: 'aac' },
  { id: 'audio_standard', kbps: 160, codec: 'aac' },
  { id: 'audio_standard_opus', kbps: 128, codec: 'opus' },
  { id: 'audio_saver', kbps: 64, codec: 'opus' },
]

const LOSSLESS_KBPS = 900

export const isMusic = ({ item }: Entry): boolean => item.kind === 'track' || item.kind === 'album'

export const presetOf = (entry: Entry, id: string): Preset | undefined =>
  (isMusic(entry) ? AUDIO : VIDEO).find((preset) => preset.id === id)

const storedKbps = (entry: Entry) =>
  isMusic(entry) ? LOSSLESS_KBPS : (versionsOf(entry)[0]?.file.bitrate_per_s ?? 0) / 1000

/** What the files of these titles would weigh on a real server. */
export function offer(entry: Entry, leaves: Entry[], device: MediaCaps | undefined, free = Infinity): OfflinePresets {
  const music = isMusic(entry)
  const codecs = device ? [...device.video_codecs, ...device.audio_codecs] : ['h264', 'aac']
  // The first leaf speaks for all: its picture height and audio tracks decide for a whole series.
  const [source] = !music && leaves[0] ? versionsOf(leaves[0]) : []
  const presets = (music ? AUDIO : VIDEO).map(({ id, kbps, height = 0, codec }): PresetOffer => {
    // One kbps is 125 bytes a second, so an hour at 4160 weighs 3600 * 4160 * 125 = 1,872,000,000
    // bytes. The file as it is counts with its stored rate.
    const size_bytes = Math.round(
      leaves.reduce((sum, leaf) => sum + secondsOf(leaf) * (kbps ?? storedKbps(leaf)) * 125, 0),
    )
    // Up to 1080 lines pass for any source; 2160 needs a source at least that high. A preset
    // without a codec passes on any device.
    const fits = (!codec || codecs.includes(codec)) && height <= Math.max(1080, source?.file.height ?? 0)
    const converted = !!kbps && source?.audio.some((track) => track.codec !== 'aac')
    return {
      preset: { id },
      offered: fits && size_bytes <= free,
      size_bytes,
      ...(!kbps && { copy: true }),
      ...(converted && { audio_converted: true }),
    }
  })
  const wanted = music ? 'audio_standard' : 'phone'
  const offered = presets.filter((each) => each.offered).map(({ preset }) => preset.id)
  return {
    presets,
    default_preset: offered.includes(wanted) ? wanted : (offered[0] ?? wanted),
    duration_s: leaves.reduce((sum, leaf) => sum + secondsOf(leaf), 0),
  }
}
