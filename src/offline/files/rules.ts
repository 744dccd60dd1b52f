/*
 * Pure rules that the delivery and the views share: they turn errors and broken downloads into
 * messages, find the file whose turn it is, build its address and choose the help for a browser.
 */
import { ApiError, type Message } from '#core/api/errors.ts'
import { isWebAddress } from '#core/plain/web-address.ts'
import type { FileDownload, FileDownloadEntry } from './records.ts'

export const FAILED: Message = { key: 'fileDownloads.failed' }
const ENDED: Message = { key: 'fileDownloads.ended' }

/**
 * Reasons that have their own message; another one falls back to `FAILED`, so no missing key is
 * shown.
 */
const ENTRY_ERRORS = ['expired', 'cancelled', 'storage', 'source', 'preparation']

export const refusalOf = (error: unknown): Message =>
  error instanceof ApiError && error.status === 410 ? ENDED : FAILED

export const countFiles = ({ entries }: FileDownload): { done: number; total: number } => ({
  done: entries.filter(({ served_to_end_at }) => served_to_end_at).length,
  total: entries.length,
})

/**
 * A file that was started but not served to its end is found again. Undefined means that all are
 * done.
 */
export const nextEntry = ({ entries }: FileDownload): FileDownloadEntry | undefined =>
  entries.find(({ served_to_end_at }) => !served_to_end_at)

/** Why only a new download can go on. */
export function breakdownOf({ state, kind, entries }: FileDownload): Message | undefined {
  // Comes first, so an expired download says so even if a file in it has failed.
  if (state === 'expired') return ENDED
  const failed = entries.find((entry) => entry.state === 'failed')
  if (!failed) return
  if (kind === 'on_the_fly') return { key: 'fileDownloads.interrupted' }
  return ENTRY_ERRORS.includes(failed.error ?? '') ? { key: `fileDownloads.failure.${failed.error}` } : FAILED
}

export function fileAddress(url: string, base: string): string {
  // Without its single slash, `/m/f` resolves below a base path such as `/media` and gives
  // `/media/m/f`, not `/m/f` at the root.
  const { href } = new URL(url.replace(/^\/(?!\/)/, ''), `${base}/`)
  // A full address replaces the base altogether, so the result is checked, not the input.
  if (!isWebAddress(href, base)) throw new TypeError(`no file can be fetched from ${href}`)
  return href
}

export const HELP_PLATFORMS = ['computer', 'safari', 'ios', 'android'] as const

export function helpPlatform(agent: string, touchPoints: number): (typeof HELP_PLATFORMS)[number] {
  // An iPad calls itself a Mac.
  if (/iPhone|iPad|iPod/i.test(agent) || (/Mac/i.test(agent) && touchPoints > 1)) return 'ios'
  if (/Android/i.test(agent)) return 'android'
  // Chromium browsers name Safari too, so they have to be ruled out.
  return /Macintosh.*Safari/i.test(agent) && !/Chrome|Chromium|Edg/i.test(agent) ? 'safari' : 'computer'
}
