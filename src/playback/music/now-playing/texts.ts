/*
 * Puts into words how a track plays, why it plays that way, and who it is by. `playbackNote` picks
 * a single message, with trouble before quality, and takes the quality text from `qualityLabel`;
 * an empty text there means that nothing is shown.
 */
import type { Message } from '#core/api/errors.ts'
import { serverText } from '#core/i18n/format.ts'
import { hasMessage, i18n, translate, translateServer } from '#core/i18n/i18n.svelte.ts'
import { formatters } from '#core/ui/formatters.ts'
import type { LibraryItem } from '#library/records.ts'
import type { MusicQuality } from '../../music-state.svelte.ts'
import { artistNames } from '../media-title.ts'

const codecName = (codec = '') => (codec.toLowerCase() === 'opus' ? 'Opus' : codec.toUpperCase())

export function qualityLabel({ downloaded, original, codec, bitrateKbps }: MusicQuality): string {
  const name = codecName(codec)
  if (downloaded) return translate('music.quality.downloaded')
  if (original)
    return name ? translate('music.quality.originalCodec', { codec: name }) : translate('music.quality.original')
  // Without a bitrate only the codec is left, and an empty string when that is unknown too.
  if (!bitrateKbps) return name
  // An unknown codec leaves a blank before the number, which the trim removes.
  return translate('music.quality.converted', { codec: name, kbps: Math.round(bitrateKbps) }).trim()
}

interface Playback {
  /** There is no network, and the music needs one. */
  cutOff: boolean
  buffering: boolean
  loadedAheadS: number
  quality?: MusicQuality | undefined
}

/** The one thing worth saying about how the track plays. */
export function playbackNote({ cutOff, buffering, loadedAheadS, quality }: Playback) {
  const warning = (text: string) => ({ tone: 'warning' as const, text })
  if (cutOff) {
    const time = formatters().clock(loadedAheadS)
    // Less than a second would read as 0:00, so it counts as nothing loaded.
    return warning(loadedAheadS >= 1 ? translate('music.loaded', { time }) : translate('music.loadedNone'))
  }
  if (buffering) return warning(translate('music.buffering'))
  const text = quality && qualityLabel(quality)
  return text ? { tone: 'good' as const, text } : undefined
}

/** The server's reasons as lines; those that this client has no text for are left out. */
export function reasonLines({ reason, causes }: MusicQuality): string[] {
  // This client's own wording goes first; the text sent along serves for keys it does not know.
  const line = ({ key, params }: Message) =>
    hasMessage(key) ? translateServer(key, params) : serverText(i18n.locale, params)
  return [reason, ...causes].map(line).filter((text): text is string => !!text)
}

/**
 * Needs `||`, as missing artists give an empty string and not undefined.
 */
export const trackByline = (item: LibraryItem): string => artistNames(item) || (item.album_name ?? '')

/**
 * Zero gives an empty text too, just like an unknown length.
 */
export const clockText = (seconds: number | undefined): string => (seconds ? formatters().clock(seconds) : '')
