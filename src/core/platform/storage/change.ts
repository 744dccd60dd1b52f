import type { Table } from './contract.ts'
import { type DownloadRecord, isPausedByUser, withDownloadDefaults } from './records.ts'

export type Fields = Partial<DownloadRecord>

/** The fields to set (`undefined` takes one away), or how to find them; nothing leaves the record unwritten. */
export type Change = Fields | ((stored: DownloadRecord) => Fields | undefined)

export function withFields(record: DownloadRecord, fields: Fields): DownloadRecord {
  const changed = { ...record, ...fields }
  for (const name of Object.keys(fields) as (keyof Fields)[]) if (changed[name] === undefined) delete changed[name]
  return changed
}

/**
 * How every writer changes a download: only its own fields, of the record as it is stored now. A transfer, the poll,
 * the player and other tabs all write at once. A record that is gone stays gone, and nothing is answered.
 */
export async function changeDownload(
  downloads: Table<DownloadRecord>,
  key: string,
  change: Change,
  now: () => number = Date.now,
): Promise<DownloadRecord | undefined> {
  const result = await downloads.update(key, (stored) => {
    if (!stored) return
    const record = withDownloadDefaults(stored)
    const fields = typeof change === 'function' ? change(record) : change
    return fields && withFields(record, { ...fields, updatedAt: now() })
  })
  return result && withDownloadDefaults(result)
}

/** For a transfer that has died with its page or its worker. */
export const pauseAbandoned: Change = ({ state }) =>
  state === 'downloading' ? { state: 'paused', reason: 'network' } : undefined

/*
 * What a transfer may write over a state that it finds, in the browser and in the apps alike:
 *
 *   found               it begins   it stops               it is whole or damaged
 *   paused by the user  no          only what has arrived  yes
 *   ready               no          no                     no
 *   any other           yes         yes                    yes
 *
 * And only ever on the record that it began with: one that was deleted and made anew is another download.
 */

export const mayBegin = (stored: DownloadRecord): boolean => stored.state !== 'ready' && !isPausedByUser(stored)

export function fromTransfer(begun: DownloadRecord, stored: DownloadRecord, fields: Fields): Fields | undefined {
  if (stored.createdAt !== begun.createdAt || stored.state === 'ready') return
  return fields.state === 'paused' && isPausedByUser(stored) ? { ...fields, reason: 'user' } : fields
}
