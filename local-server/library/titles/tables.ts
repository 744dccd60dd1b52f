import { readFileSync } from 'node:fs'

const read = (name: string) => readFileSync(new URL(`data/${name}`, import.meta.url), 'utf8').trim()

/** The rows of a table in `data/`, by the names of its first line. */
export function table<Column extends string>(name: string): Record<Column, string>[] {
  const [head = '', ...rows] = read(`${name}.tsv`).split('\n')
  const columns = head.split('\t') as Column[]
  return rows.map((row) => {
    const cells = row.split('\t')
    return Object.fromEntries(columns.map((column, i) => [column, cells[i] ?? ''])) as Record<Column, string>
  })
}

const sections = new Map(
  read('words.txt')
    .split(/^# /m)
    .slice(1)
    .map((section) => {
      const [name = '', ...lines] = section.trim().split('\n')
      // Short words share a line, sentences have one each.
      return [name, lines.length === 1 ? (lines[0] ?? '').split(', ') : lines]
    }),
)

export function words(section: string): string[] {
  const found = sections.get(section)
  if (!found) throw new Error(`no words for ${section}`)
  return found
}
