/*
 * Turns the sample lines into the text of a subtitle file. The title's length sets the number of
 * cues, and the lines repeat until it is filled. ASS has a branch of its own with a header and
 * event lines, while the other two formats share numbered blocks and differ in their start and the
 * mark in their times.
 */
import { LINE_EVERY_S, LINE_S, lines } from './lines.ts'

export type SubtitleFormat = 'vtt' | 'srt' | 'ass'

export const subtitleTypes: Record<SubtitleFormat, string> = {
  vtt: 'text/vtt; charset=utf-8',
  srt: 'application/x-subrip; charset=utf-8',
  ass: 'text/x-ssa; charset=utf-8',
}

/** `1:02:03.400`, or with another mark before the fractions. */
function clock(seconds: number, digits: 2 | 3, mark: string): string {
  // 3723.4 seconds give 1, 2 and 3 here, and a fraction of `400` with three digits or `40` with
  // two.
  const [h, m, s] = [seconds / 3600, (seconds / 60) % 60, seconds % 60].map(Math.floor)
  const pad = (value = 0) => String(value).padStart(2, '0')
  const fraction = String(Math.round((seconds % 1) * 10 ** digits)).padStart(digits, '0')
  return `${digits === 3 ? pad(h) : h}:${pad(m)}:${pad(s)}${mark}${fraction}`
}

/**
 * Greedy and across line breaks: one pair of tags spans the first asterisk to the last, and text
 * without a pair stays as it is.
 */
const italic = (text: string, open: string, close: string) => text.replace(/\*(.+)\*/s, `${open}$1${close}`)

/** The lines of the sample film for a title of so many seconds. */
export function subtitleFile(format: SubtitleFormat, language: string, seconds: number): string {
  // An unknown language falls back to English; an empty list still gives cues, with empty text.
  const own = lines[language] ?? lines.en ?? []
  const cues = Array.from({ length: Math.floor(seconds / LINE_EVERY_S) }, (_, i) => {
    const start = i * LINE_EVERY_S
    return { start, end: Math.min(seconds, start + LINE_S), text: own[i % own.length] ?? '' }
  })
  if (format === 'ass') {
    const events = cues.map(({ start, end, text }) => {
      // An ASS event has to stay on one line, so breaks inside the text are written as `\N`.
      const words = italic(text, '{\\i1}', '{\\i0}').replaceAll('\n', '\\N')
      return `Dialogue: 0,${clock(start, 2, '.')},${clock(end, 2, '.')},Default,,0,0,0,,${words}`
    })
    return [
      '[Script Info]',
      'ScriptType: v4.00+',
      'PlayResX: 1920',
      'PlayResY: 1080',
      '',
      '[V4+ Styles]',
      'Format: Name, Fontname, Fontsize, PrimaryColour',
      'Style: Default,Sans,64,&H00FFFFFF',
      '',
      '[Events]',
      'Format: Layer, Start, End, Style, Name, MarginL, MarginR, MarginV, Effect, Text',
      ...events,
      '',
    ].join('\n')
  }
  const mark = format === 'vtt' ? '.' : ','
  const blocks = cues.map(
    ({ start, end, text }, i) =>
      `${i + 1}\n${clock(start, 3, mark)} --> ${clock(end, 3, mark)}\n${italic(text, '<i>', '</i>')}\n`,
  )
  return `${format === 'vtt' ? 'WEBVTT\n\n' : ''}${blocks.join('\n')}`
}
