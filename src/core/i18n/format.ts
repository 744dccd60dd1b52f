export type Locale = 'en' | 'ru'
export type Params = Record<string, unknown>

const pluralRules = new Map<Locale, Intl.PluralRules>()

function pluralCategory(locale: Locale, value: number): string {
  let rules = pluralRules.get(locale)
  if (!rules) {
    rules = new Intl.PluralRules(locale)
    pluralRules.set(locale, rules)
  }
  return rules.select(value)
}

/** Index of the brace that closes the one at `open`. */
function closing(pattern: string, open: number): number {
  let depth = 0
  for (let i = open; i < pattern.length; i++) {
    if (pattern[i] === '{') depth++
    else if (pattern[i] === '}' && --depth === 0) return i
  }
  throw new SyntaxError(`unbalanced braces in "${pattern}"`)
}

const PLURAL = /^\s*([a-z][a-z0-9_]*)\s*,\s*plural\s*,/i
const SELECTOR = /\s*(=\d+|[a-z]+)\s*(?=\{)/y

function plural(block: string, locale: Locale, params: Params): string {
  const head = PLURAL.exec(block)
  if (!head?.[1]) throw new SyntaxError(`not a placeholder: "{${block}}"`)
  const value = Number(params[head[1]])
  const branches = new Map<string, string>()
  let at = head[0].length
  while (block.slice(at).trim() !== '') {
    SELECTOR.lastIndex = at
    const selector = SELECTOR.exec(block)
    if (!selector?.[1]) throw new SyntaxError(`bad plural branch in "{${block}}"`)
    const end = closing(block, SELECTOR.lastIndex)
    branches.set(selector[1], block.slice(SELECTOR.lastIndex + 1, end))
    at = end + 1
  }
  const branch = branches.get(`=${value}`) ?? branches.get(pluralCategory(locale, value)) ?? branches.get('other')
  if (branch === undefined) throw new SyntaxError(`no branch for ${value} in "{${block}}"`)
  return format(branch, locale, params, numberFormat(locale).format(value))
}

/** A fraction as the language writes it; whole numbers may be years. */
const written = (value: unknown, locale: Locale): string =>
  typeof value === 'number' && value % 1 !== 0 ? numberFormat(locale).format(value) : String(value ?? '')

function format(pattern: string, locale: Locale, params: Params, count?: string): string {
  let text = ''
  let at = 0
  const plain = (part: string) => {
    if (part.includes('}')) throw new SyntaxError(`unbalanced braces in "${pattern}"`)
    return count === undefined ? part : part.replaceAll('#', () => count)
  }
  for (let open = pattern.indexOf('{'); open >= 0; open = pattern.indexOf('{', at)) {
    text += plain(pattern.slice(at, open))
    const end = closing(pattern, open)
    const block = pattern.slice(open + 1, end)
    text += /^\w+$/.test(block) ? written(params[block], locale) : plural(block, locale, params)
    at = end + 1
    // Russian dates end with a full stop of their own: "1 янв. 2027 г."
    if (text.endsWith('.') && pattern[at] === '.') at++
  }
  return text + plain(pattern.slice(at))
}

/** Formats a catalogue text: `{name}` placeholders and one level of plural blocks. Throws when malformed. */
export const formatMessage = (pattern: string, locale: Locale, params: Params): string =>
  format(pattern, locale, params)

/** The server's ready-made text for the locale, when the parameters carry one that can be formatted. */
export function serverText(locale: Locale, params: Params | undefined): string | undefined {
  const text = params?.[`message_${locale}`]
  if (typeof text !== 'string' || text.trim() === '') return
  try {
    return formatMessage(text, locale, params ?? {})
  } catch {
    return
  }
}

function cached<Options, Formatter>(make: (locale: Locale, options?: Options) => Formatter) {
  const kept = new Map<string, Formatter>()
  return (locale: Locale, options?: Options): Formatter => {
    const key = locale + JSON.stringify(options ?? '')
    let formatter = kept.get(key)
    if (!formatter) {
      formatter = make(locale, options)
      kept.set(key, formatter)
    }
    return formatter
  }
}

export const numberFormat = cached(
  (locale, options?: Intl.NumberFormatOptions) => new Intl.NumberFormat(locale, options),
)

export const dateFormat = cached(
  (locale, options?: Intl.DateTimeFormatOptions) => new Intl.DateTimeFormat(locale, options),
)

/** Nothing where the platform cannot write relative times. */
export const relativeTimeFormat = cached((locale) =>
  typeof Intl.RelativeTimeFormat === 'function' ? new Intl.RelativeTimeFormat(locale, { numeric: 'auto' }) : undefined,
)

export const UNITS = ['second', 'minute', 'hour', 'byte', 'kilobyte', 'megabyte', 'gigabyte', 'terabyte'] as const
export type Unit = (typeof UNITS)[number]
export type UnitLabels = Record<Unit, string>

export const unitLabels = (lookup: (key: string) => string): UnitLabels =>
  Object.fromEntries(UNITS.map((unit) => [unit, lookup(`unit.${unit}`)])) as UnitLabels

/**
 * A value with its unit's label, never torn apart by the end of a line; sizes are spaced from it, English durations
 * are not ("2h", "2 ч").
 */
export function formatUnit(
  locale: Locale,
  value: number,
  unit: Exclude<Unit, 'byte'>,
  style: 'short' | 'narrow',
  labels: UnitLabels,
  maximumFractionDigits = 0,
): string {
  const space = style === 'narrow' && locale === 'en' ? '' : '\u00a0'
  return numberFormat(locale, { maximumFractionDigits }).format(value) + space + labels[unit]
}
