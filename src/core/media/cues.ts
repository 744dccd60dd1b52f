/** What a subtitle shows for a while. */
export interface SubtitleCue {
  /** In seconds. */
  start: number
  end: number
  /** Plain text, never empty; it comes from outside and must not be drawn as markup. */
  lines: string[]
}

const TIME = String.raw`(?:\d+:)?\d{1,2}:\d{2}[.,]\d{1,3}`
const TIMING = new RegExp(String.raw`^\s*(${TIME})\s*-->\s*(${TIME})`)
/** A line of blanks is one of the text, unless the next cue begins behind it. */
const BETWEEN = new RegExp(String.raw`\n{2,}|\n[ \t]+\n(?=(?:[^\n]*\n)?[ \t]*${TIME}[ \t]*-->)`)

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

const ENTITIES: Partial<Record<string, string>> = {
  lt: '<',
  gt: '>',
  amp: '&',
  quot: '"',
  apos: "'",
  nbsp: ' ',
  lrm: '\u200e',
  rlm: '\u200f',
}

function characterOf(entity: string, name: string): string {
  if (!name.startsWith('#')) return ENTITIES[name] ?? entity
  const code = Number(name.replace(/^#(x?)/i, (_, hex) => (hex ? '0x' : '')))
  return code > 0 && code <= 0x10ffff ? String.fromCodePoint(code) : entity
}

/** Many SRT files hold codes of ASS. The tags go before the entities, or `&lt;` would begin one. */
const plainText = (line: string): string =>
  withoutBracketed(withoutBracketed(line, /\{\\[^}]*\}/g, '}'), /<[^>]*>/g, '>').replace(
    /&(#\d{1,7}|#x[\da-f]{1,6}|[a-z]{2,4});/gi,
    characterOf,
  )

/** SRT and WebVTT; what holds no timing is a header, a note or a style. */
function parseBlocks(text: string): SubtitleCue[] {
  const cues: SubtitleCue[] = []
  for (const block of text.split(BETWEEN)) {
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

/** The words of a dialogue without their codes, and without the drawings that some codes begin. */
function dialogueText(text: string): string {
  const end = text.lastIndexOf('}') + 1
  let words = ''
  let drawing = false
  for (const part of [...text.slice(0, end).split(/(\{[^}]*\})/), text.slice(end)]) {
    if (part.startsWith('{') && part.endsWith('}')) {
      const scale = part.match(/\\p\d+/g)?.pop()
      if (scale) drawing = scale !== '\\p0'
    } else if (!drawing) words += part
  }
  return words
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
      const lines = dialogueText(fieldOf('text'))
        .split(/\\n/i)
        .map((line) => line.replace(/\\h/g, ' ').trim())
        .filter(Boolean)
      if (lines.length > 0) cues.push({ start: secondsOf(fieldOf('start')), end: secondsOf(fieldOf('end')), lines })
    }
  }
  // Karaoke lays the same line over itself, once for each of its colours.
  const layers = new Map(cues.map((cue) => [JSON.stringify(cue), cue]))
  return [...layers.values()]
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

/** When what shows at a moment changes next. */
export function nextCueChange(cues: SubtitleCue[], seconds: number): number {
  let next = Number.POSITIVE_INFINITY
  for (const { start, end } of cues) {
    if (start > seconds) return Math.min(next, start)
    if (end > seconds) next = Math.min(next, end)
  }
  return next
}
