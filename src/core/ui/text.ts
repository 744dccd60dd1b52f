/**
 * Turns fields of library items into short strings and in-app paths. The functions keep no state
 * and do not call each other; the one table is read by `itemPath` alone, where a kind without an
 * entry gives undefined.
 */
const pages: Record<string, string> = {
  film: '/film/',
  series: '/series/',
  album: '/album/',
  artist: '/artist/',
  collection: '/collections/',
}

/** The in-app path of a library item; seasons, episodes and tracks have no page of their own. */
export function itemPath({ kind, id }: { kind: string; id: string }): string | undefined {
  // Own keys only: a kind such as 'constructor' would otherwise find what the object inherits.
  const page = Object.keys(pages).includes(kind) ? pages[kind] : undefined
  return page && page + encodeURIComponent(id)
}

export const playPath = (itemId: string): string => `/play/${encodeURIComponent(itemId)}`

export function yearSpan({ year, end_year }: { year?: number | undefined; end_year?: number | undefined }): string {
  if (!year) return ''
  return end_year && end_year !== year ? `${year}–${end_year}` : String(year)
}

export const posterRatio = (kind: string): string => (['album', 'artist', 'track'].includes(kind) ? '1 / 1' : '2 / 3')

/** 6 channels are "5.1". */
export function channelLayout(channels: number | undefined): string {
  if (!channels) return ''
  return channels > 2 ? `${channels - 1}.1` : `${channels}.0`
}

export function languageName(code: string, locale: string): string {
  if (!code || code === 'und') return ''
  try {
    // `of` throws a RangeError for a malformed code such as 'not a code', which then stands for
    // itself.
    return new Intl.DisplayNames(locale, { type: 'language' }).of(code) ?? code
  } catch {
    return code
  }
}

export const ageRating = (limit: number | undefined): string => (limit === undefined ? '' : `${limit}+`)

/**
 * Spreading splits by code point, so '🦊 fox' gives the whole fox rather than half a surrogate
 * pair.
 */
export const initialLetter = (text: string): string => [...text.trim()][0]?.toUpperCase() ?? ''
