import { ApiError } from '#core/api/client.ts'
import { lockedKeys } from '#core/platform/storage/locks.ts'
import type { DownloadRecord, OfflineDownload } from '../records.ts'
import type { Arrivals } from './arrivals.ts'
import type { Copies } from './copies.ts'
import type { Deletions } from './deletions.ts'
import { withJob } from './fields.ts'
import type { Stock } from './holdings.svelte.ts'
import { isUnanswered, registerImports } from './imports.ts'
import { type Rules, unheardRules } from './rules.svelte.ts'
import { background, serverUrl } from './server.ts'
import type { Transfers } from './transfers.ts'

export const ACTIVE_POLL_MS = 3000
const IDLE_POLL_MS = 60_000

export interface PollParts {
  stock: Stock
  transfers: Transfers
  arrivals: Arrivals
  copies: Copies
  rules: Rules
  deletions: Deletions
}

/** Only the user starts these again. */
const isAtRest = ({ state, reason }: DownloadRecord) =>
  state === 'ready' || state === 'failed' || (state === 'paused' && (reason === 'user' || reason === 'no_space'))

/** Takes over the job of an unfinished download, and queues its file once that is there. Whether it is on its way. */
async function follow(
  { stock, transfers, rules }: PollParts,
  key: string,
  download: OfflineDownload,
  askedAt: number,
): Promise<boolean> {
  const { jobs } = transfers
  const { job } = download
  const isTaken = jobs.isRunning(key) || (await lockedKeys()).has(key)
  // A failure from before the user has asked again says nothing of the new preparation.
  const isOld = ({ updatedAt }: DownloadRecord) => job?.state === 'failed' && updatedAt >= askedAt
  let record = await stock.change(key, (stored) => (isOld(stored) ? undefined : withJob(stored, download)))
  if (!record || isAtRest(record)) {
    // Another tab may have paused or deleted it.
    if (record?.state !== 'ready') jobs.remove(key)
    return false
  }
  if (isTaken || jobs.isRunning(key) || job?.state !== 'ready' || !job.file_url) return true

  const { sha256 } = job
  const wifiOnly = rules.ruleFor(record.seriesId)?.wifi_only ?? false
  const url = serverUrl(job.file_url)
  // The queue keeps the first job of a key: one that waits with an old address, digest or rule has to make way.
  const waiting = jobs.ordered().find((each) => each.key === key)
  if (waiting && (waiting.url !== url || waiting.sha256 !== sha256 || waiting.wifiOnly !== wifiOnly)) jobs.remove(key)
  // The server has prepared the file anew: what is stored belongs to another one.
  if (sha256 && sha256 !== record.sha256)
    record = await stock.store.discard(record, { sha256, size: job.size_bytes ?? 0 })
  if (record) jobs.add({ key, url, requestedAt: record.createdAt, wifiOnly, sha256 })
  return true
}

/** Brings the records in line with the server's list. Answers how soon to look again; nothing after a change of profile. */
async function compare(parts: PollParts, profileId: string): Promise<number | undefined> {
  const { stock, transfers, arrivals, copies, rules } = parts
  const { held, owner } = stock
  // First: an episode that a rule has asked for is the rule's to take away again.
  if (unheardRules(profileId).length > 0) await rules.load()
  await registerImports(parts)
  const askedAt = Date.now()
  const { items } = await background().downloads()
  if (!owner.speaksFor(profileId)) return
  const adoptionWait = await arrivals.adopt(profileId, items, askedAt)

  const listed = new Map(items.map((download) => [download.item_id, download]))
  for (const record of held.ready) if (listed.has(record.itemId) && owner.isOfServer(record)) transfers.catchUp(record)
  const unfinished = held.all.filter(
    (record) => record.profileId === profileId && record.state !== 'ready' && owner.isOfServer(record),
  )
  if (unfinished.some(({ seriesId, itemId }) => seriesId && listed.get(itemId)?.job?.state === 'ready')) {
    await rules.load()
  }
  let active = false
  const dropped: DownloadRecord[] = []
  for (const { key, itemId } of unfinished.sort((a, b) => a.createdAt - b.createdAt)) {
    if (!owner.speaksFor(profileId)) return
    const download = listed.get(itemId)
    if (download) active = (await follow(parts, key, download, askedAt)) || active
    else {
      // As it is now: the list knows nothing of a record made after it was asked for.
      const record = await stock.store.get(key)
      if (record && record.createdAt >= askedAt) active = true
      else if (record && record.state !== 'ready' && !isUnanswered(record)) dropped.push(record)
    }
  }
  await copies.dropRemote(profileId, dropped)
  return active ? ACTIVE_POLL_MS : Math.max(ACTIVE_POLL_MS, adoptionWait ?? IDLE_POLL_MS)
}

/** One pass. Answers when the next is due; nothing when there is no use in one until something wakes the manager. */
export async function poll(parts: PollParts): Promise<number | undefined> {
  const profileId = parts.stock.owner.speaker()
  if (!profileId) return
  const wait = await compare(parts, profileId).catch((error) => {
    if (!(error instanceof ApiError) || error.status >= 500) return ACTIVE_POLL_MS
    return error.status === 403 || error.status === 409 ? undefined : IDLE_POLL_MS
  })
  if (wait === undefined) return
  await parts.stock.refresh()
  return parts.transfers.jobs.active > 0 ? ACTIVE_POLL_MS : wait
}
