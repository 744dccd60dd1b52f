/*
 * Turns an item into the link and the short texts that cards and screens show for it.
 * `resumePosition` decides whether a title counts as begun; `timeLeftText` builds on it, and
 * `subtitleOf` on that in turn. The functions keep no state and take their language from the
 * `Words` passed in.
 */
import { factsLine } from '#core/plain/facts-line.ts'
import { itemPath, yearSpan } from '#core/ui/text.ts'
import type { ItemRequest } from '#discover/records.ts'
import type { LibraryItem } from '#library/records.ts'
import type { BrowseHost } from './context.ts'

export type Words = Pick<BrowseHost, 't' | 'text' | 'locale'>

/** Less than this is not worth going back to. */
const BEGUN_S = 5

/** Where an item is shown; music has no screens here. */
export function itemLink(item: LibraryItem): string | undefined {
  const { kind, id, series_id, request, catalog_ref } = item
  if (kind === 'film' || kind === 'series') {
    // A requested title may not be in the library yet, so it leads to its catalogue page, provided
    // it has a reference there.
    return request && catalog_ref ? `/discover/title/${encodeURIComponent(catalog_ref)}` : itemPath(item)
  }
  if (kind !== 'episode' || !series_id) return
  return `${itemPath({ kind: 'series', id: series_id })}?episode=${encodeURIComponent(id)}`
}

export function resumePosition({ watch }: LibraryItem): number {
  const position = watch?.position_s ?? 0
  return !watch?.watched && position > BEGUN_S ? position : 0
}

/** "1h 5m", and in Russian "1 ч 5 мин": there a unit stands apart from its number. */
export function durationText({ t, locale }: Words, seconds: number): string {
  const gap = locale === 'ru' ? '\u00a0' : ''
  // Rounds before splitting off the hours: 3590 seconds become 60 minutes and so "1h 0m", not
  // "60m". Less than half a minute still reads as one.
  const minutes = Math.max(1, Math.round(seconds / 60))
  const rest = (minutes % 60) + gap + t('unit.minute')
  return minutes < 60 ? rest : `${Math.floor(minutes / 60)}${gap}${t('unit.hour')} ${rest}`
}

export function positionText(seconds: number): string {
  // Takes the remainder itself, so totals can be passed: 5566 seconds are 92 minutes, shown as 1,
  // 32 and 46.
  const two = (n: number) => String(n % 60).padStart(2, '0')
  const whole = Math.floor(seconds)
  const minutes = Math.floor(whole / 60)
  return `${minutes < 60 ? minutes : `${Math.floor(minutes / 60)}:${two(minutes)}`}:${two(whole)}`
}

export const liteEpisodeCode = ({ season_number, episode_number }: LibraryItem): string =>
  `${season_number ?? 0}×${episode_number ?? 0}`

/** Empty for what has not been begun. */
export function timeLeftText(words: Words, item: LibraryItem): string {
  const position = resumePosition(item)
  const left = (item.watch?.duration_s ?? 0) - position
  return position > 0 && left > 0 ? words.text('litebrowse.episode.left', { time: durationText(words, left) }) : ''
}

export function subtitleOf(words: Words, item: LibraryItem): string {
  const what = item.kind === 'episode' ? `${item.series_name ?? ''} ${liteEpisodeCode(item)}`.trim() : yearSpan(item)
  return factsLine(what, timeLeftText(words, item))
}

export function requestText(words: Words, { status: state, progress, eta }: ItemRequest): string {
  let status = words.text(`litebrowse.request.${state}`)
  if (typeof progress === 'number') {
    status = words.text('litebrowse.request.progress', { status, percent: Math.round(progress * 100) })
  }
  // Without an `eta` this is NaN, which fails the comparison below just as a time gone by does,
  // and the status stands alone.
  const left = (Date.parse(eta ?? '') - Date.now()) / 1000
  return left > 0 ? words.text('litebrowse.request.eta', { status, eta: durationText(words, left) }) : status
}
