/** What a subtitle shows for a while. */
export interface SubtitleCue {
  /** In seconds. */
  start: number
  end: number
  /** Plain text, never empty; it comes from outside and must not be drawn as markup. */
  lines: string[]
}

const TIMING = /^\s*((?:\d+:)?\d{1,2}:\d{2}[.,]\d{1,3})\s*-->\s*((?:\d+:)?\d{1,2}:\d{2}[.,]\d{1,3})/

const secondsOf = (time: string): number =>
  time
    .trim()
    .replace(',', '.')
    .split(':')
    .reduce((total, part) => total * 60 + (Number(part) || 0), 0)

/** Stops at the last closing bracket: beyond it the pattern would search the rest anew for each opening one. */
function withoutBracketed(text: string, pattern: RegExp, closing: string): string {
  const end = text.lastIndexOf(closing) + 1
  return text.slice(0, end).replace(pattern, '') + text.slice(end)
}

/** The tags go first, and `&amp;` last, or `&amp;lt;` would become a tag. */
const plainText = (line: string): string =>
  withoutBracketed(line, /<[^>]*>/g, '>')
    .replace(/&lt;/g, '<')
    .replace(/&gt;/g, '>')
    .replace(/&nbsp;/g, ' ')
    .replace(/&amp;/g, '&')

/** SRT and WebVTT; what holds no timing is a header, a note or a style. */
function parseBlocks(text: string): SubtitleCue[] {
  const cues: SubtitleCue[] = []
  for (const block of text.split(/\n{2,}/)) {
    const rows = block.split('\n')
    const at = rows.findIndex((row) => TIMING.test(row))
    const [, start, end] = TIMING.exec(rows[at] ?? '') ?? []
    const lines = rows
      .slice(at + 1)
      .map(plainText)
      .filter((line) => line.trim())
    if (start && end && lines.length > 0) cues.push({ start: secondsOf(start), end: secondsOf(end), lines })
  }
  return cues
}

function parseAss(text: string): SubtitleCue[] {
  const cues: SubtitleCue[] = []
  let inEvents = false
  let columns: string[] = []
  for (const row of text.split('\n').map((line) => line.trim())) {
    if (row.startsWith('[')) inEvents = row.toLowerCase() === '[events]'
    if (!inEvents) continue
    if (row.startsWith('Format:')) {
      columns = row
        .slice('Format:'.length)
        .split(',')
        .map((name) => name.trim().toLowerCase())
    } else if (row.startsWith('Dialogue:') && columns.length > 0) {
      const fields = row.slice('Dialogue:'.length).split(',')
      // The last column may hold commas of its own.
      const values = [...fields.slice(0, columns.length - 1), fields.slice(columns.length - 1).join(',')]
      const fieldOf = (name: string) => values[columns.indexOf(name)] ?? ''
      const lines = withoutBracketed(fieldOf('text'), /\{[^}]*\}/g, '}')
        .split(/\\n/i)
        .map((line) => line.replace(/\\h/g, ' ').trim())
        .filter(Boolean)
      if (lines.length > 0) cues.push({ start: secondsOf(fieldOf('start')), end: secondsOf(fieldOf('end')), lines })
    }
  }
  return cues
}

/** Reads the text of a subtitle file, in the order of its cues' starts; what it cannot read is left out. */
export function parseSubtitles(text: string, format: string): SubtitleCue[] {
  const clean = text.replace(/^\uFEFF/, '').replace(/\r\n?/g, '\n')
  const isAss = format === 'ass' || /^\[Script Info\]/m.test(clean)
  return (isAss ? parseAss(clean) : parseBlocks(clean)).sort((a, b) => a.start - b.start)
}

/** The cues of an ordered list that show at a moment. */
export function activeCues(cues: SubtitleCue[], seconds: number): SubtitleCue[] {
  const active: SubtitleCue[] = []
  for (const cue of cues) {
    if (cue.start > seconds) break
    if (cue.end > seconds) active.push(cue)
  }
  return active
}
