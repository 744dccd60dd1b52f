const PRESETS = {
  classic: {
    size_pct: 100,
    position: 'bottom',
    offset_pct: 0,
    font: 'sans-serif',
    color: '#ffffff',
    outline: 'outline',
    background_color: '#000000',
    background_opacity_pct: 0,
    line_spacing: 1.25,
  },
  large: {
    size_pct: 150,
    position: 'bottom',
    offset_pct: 0,
    font: 'sans-serif',
    color: '#ffffff',
    outline: 'outline',
    background_color: '#000000',
    background_opacity_pct: 0,
    line_spacing: 1.25,
  },
  cinema: {
    size_pct: 95,
    position: 'offset',
    offset_pct: 4,
    font: 'serif',
    color: '#f3e9c6',
    outline: 'shadow',
    background_color: '#000000',
    background_opacity_pct: 0,
    line_spacing: 1.3,
  },
  high_contrast: {
    size_pct: 130,
    position: 'bottom',
    offset_pct: 0,
    font: 'sans-serif',
    color: '#ffe14d',
    outline: 'outline',
    background_color: '#000000',
    background_opacity_pct: 85,
    line_spacing: 1.3,
  },
} satisfies Record<string, SubtitleTrackStyle>

export type SubtitlePreset = keyof typeof PRESETS
export type SubtitleSlot = 'primary' | 'secondary'

/** How one of the two subtitles is drawn. */
export interface SubtitleTrackStyle {
  /** Of the size the picture gives its subtitles. */
  size_pct: number
  position: 'bottom' | 'top' | 'offset'
  /** Distance from the edge, of the picture's height. */
  offset_pct: number
  /** `sans-serif`, `serif`, `monospace`, or the name of a font. */
  font: string
  /** "#" and six digits, as is the background. */
  color: string
  outline: 'none' | 'outline' | 'shadow'
  background_color: string
  background_opacity_pct: number
  line_spacing: number
}

/** What a profile stores. */
export interface SubtitleStyle {
  preset?: SubtitlePreset | 'custom'
  primary?: Partial<SubtitleTrackStyle>
  secondary?: Partial<SubtitleTrackStyle>
}

export type ResolvedSubtitleStyle = Record<SubtitleSlot, SubtitleTrackStyle>

export const SUBTITLE_PRESETS = Object.keys(PRESETS) as SubtitlePreset[]

const SANS = 'system-ui, "Segoe UI", Roboto, "Helvetica Neue", Arial, sans-serif'

export const SUBTITLE_FONTS = [
  { value: 'sans-serif', textKey: 'subtitles.font.sans', families: SANS },
  { value: 'serif', textKey: 'subtitles.font.serif', families: 'Georgia, "Times New Roman", serif' },
  { value: 'monospace', textKey: 'subtitles.font.mono', families: 'ui-monospace, Menlo, Consolas, monospace' },
]

const EDGES = {
  none: 'none',
  outline: '-0.06em -0.06em #000, 0.06em -0.06em #000, -0.06em 0.06em #000, 0.06em 0.06em #000, 0 0 0.2em #000',
  shadow: '0 0.08em 0.25em #000000dd, 0 0 0.08em #000',
}

const withValue = (fields: object | undefined) =>
  Object.fromEntries(Object.entries(fields ?? {}).filter(([, value]) => value !== undefined && value !== null))

/** Completes what a profile has stored; it may be anything, and nothing when it never chose a style. */
export function resolveSubtitleStyle(stored: unknown): ResolvedSubtitleStyle {
  const style = (stored ?? {}) as SubtitleStyle
  const base = PRESETS[SUBTITLE_PRESETS.find((name) => name === style.preset) ?? 'classic']
  return {
    primary: { ...base, ...withValue(style.primary) },
    secondary: { ...base, position: 'bottom', offset_pct: 0, ...withValue(style.secondary) },
  }
}

export const presetStyle = (preset: SubtitlePreset): SubtitleStyle => ({ preset })

/** Both tracks are written out in full, so that a look of one's own never changes with a preset. */
export function editSubtitleStyle<Field extends keyof SubtitleTrackStyle>(
  stored: unknown,
  slot: SubtitleSlot,
  field: Field,
  value: SubtitleTrackStyle[Field],
): SubtitleStyle {
  const resolved = resolveSubtitleStyle(stored)
  return { preset: 'custom', ...resolved, [slot]: { ...resolved[slot], [field]: value } }
}

const families = (font: string): string =>
  SUBTITLE_FONTS.find(({ value }) => value === font)?.families ?? `"${font.replace(/["\\]/g, '')}", ${SANS}`

function translucent(color: string, percent: number): string {
  const [red, green, blue] = [1, 3, 5].map((at) => Number.parseInt(color.slice(at, at + 2), 16) || 0)
  return `rgba(${red}, ${green}, ${blue}, ${percent / 100})`
}

/**
 * The CSS properties of a line. They hold what a profile has stored: set them one by one,
 * never joined into a style text.
 */
export const subtitleStyleProps = (track: SubtitleTrackStyle): Record<string, string> => ({
  'font-size': `${track.size_pct / 100}em`,
  'font-family': families(track.font),
  'line-height': String(track.line_spacing),
  color: track.color,
  'background-color': translucent(track.background_color, track.background_opacity_pct),
  'text-shadow': EDGES[track.outline],
})

export const subtitleEdge = ({ position, offset_pct }: SubtitleTrackStyle) => ({
  edge: position === 'top' ? ('top' as const) : ('bottom' as const),
  offsetPct: position === 'bottom' ? 0 : offset_pct,
})
