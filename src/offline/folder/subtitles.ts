import { parseSubtitles, type SubtitleCue } from '#core/media/cues.ts'

export function cueTime(seconds: number, separator: string): string {
  // Rounded as a whole: a fraction rounded alone may reach a thousand.
  const ms = Math.round(Math.max(0, seconds) * 1000)
  const digits = (value: number, count = 2) => String(Math.floor(value)).padStart(count, '0')
  return `${digits(ms / 3_600_000)}:${digits((ms / 60_000) % 60)}:${digits((ms / 1000) % 60)}${separator}${digits(ms % 1000, 3)}`
}

const timing = ({ start, end }: SubtitleCue, separator: string) =>
  `${cueTime(start, separator)} --> ${cueTime(end, separator)}`

export const toSrt = (text: string, format: string): string =>
  parseSubtitles(text, format)
    .map((cue, at) => [at + 1, timing(cue, ','), ...cue.lines, ''].join('\r\n'))
    .join('\r\n')

/** The cues are plain text, in which WebVTT would take these for markup. */
const escaped = (line: string) => line.replace(/&/g, '&amp;').replace(/</g, '&lt;').replace(/-->/g, '--&gt;')

export const toVtt = (text: string): string =>
  `WEBVTT\n\n${parseSubtitles(text, 'vtt')
    .map((cue) => [timing(cue, '.'), ...cue.lines.map(escaped), ''].join('\n'))
    .join('\n')}`
