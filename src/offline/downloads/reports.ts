/*
 * Turns the outcome of saving, exporting or importing into an `ok` flag and translatable
 * sentences. The main count is told even when it is 0, the others only when there is something to
 * tell.
 */
import type { Message } from '#core/api/client.ts'
import type { ExportedItem, ExportResult } from '../export.ts'
import type { ImportSummary } from '../records.ts'

/** How saving, an export or an import ended. */
export interface Report {
  ok: boolean
  sentences: Message[]
}

const sentence = (key: string, n: number): Message => ({ key, params: { n } })

/** A sentence for each count that is not 0. */
const counted = (prefix: string, counts: Record<string, number>) =>
  Object.entries(counts).flatMap(([name, n]) => (n > 0 ? [sentence(prefix + name, n)] : []))

export const savedReport = (n: number): Report => ({ ok: true, sentences: [sentence('offline.export.saved', n)] })

/**
 * A file that is too large gets a sentence but leaves the export ok; a failure or an early stop
 * does not. Statuses that are not counted here, such as `skipped`, are not mentioned.
 */
export function exportReport({ items, stopped }: ExportResult): Report {
  const count = (...statuses: ExportedItem['status'][]) =>
    items.filter(({ status }) => statuses.includes(status)).length
  const failed = count('failed', 'integrity')
  return {
    ok: failed === 0 && !stopped,
    sentences: [
      sentence('offline.export.folderDone', count('written', 'replaced')),
      ...counted('offline.export.', {
        folderAlready: count('already'),
        folderTooLarge: count('too_large'),
        folderNoSpace: count('no_space'),
        folderFailed: failed,
        folderLossy: items.filter(({ lossy }) => lossy).length,
      }),
    ],
  }
}

/**
 * Items that were already there are fine, but a single skipped one makes the import not ok.
 */
export const importReport = ({ imported, already, skipped, failed }: ImportSummary): Report => ({
  ok: failed === 0 && skipped === 0,
  sentences: [sentence('offline.import.done', imported), ...counted('offline.import.', { already, skipped, failed })],
})
