/*
 * Connects the shared downloader to the macOS shell's transfers. Commands start, pause and resume
 * them, and a single event channel reports on them; each event finds its run by key. An event that
 * ends a run becomes its outcome, which conclude turns into record fields. A finished file is
 * hashed by the shell before its record may say it is ready.
 */
import { DAMAGED, type NativeTransfers, type Run, readyFields, wholeParts } from '../native/downloader.ts'
import type { Fields } from '../storage/change.ts'
import type { DownloadJob, Tables } from '../storage/contract.ts'
import { ignore, UrlGoneError } from '../storage/errors.ts'
import { fsFileName } from '../storage/fs-adapter.ts'
import { abortReason } from '../storage/transfer.ts'
import type { MacosBridge } from './bridge.ts'

type Outcome = { kind: 'done' | 'paused'; stored: number } | { kind: 'failed'; reason: string; status?: number }

type DownloadEvent = { key: string } & (
  | { kind: 'progress'; bytes: number; stored: number; size: number }
  | { kind: 'restarted' }
  | Outcome
)

/**
 * The downloaded file has the same name as the one the adapter's url asks for, since both use
 * fsFileName.
 */
const fileOf = ({ record }: Run<Outcome>) => ({ location: record.location, name: fsFileName(record.file) })

export function macosTransfers(
  { invoke, listen }: MacosBridge,
  tables: () => Promise<Tables>,
): NativeTransfers<Outcome> {
  /** This shell does not check what it has fetched. */
  async function verify(size: number, run: Run<Outcome>): Promise<Fields> {
    // A digest already in the record takes precedence over the one the job brings.
    const expected = run.record.sha256 || run.job.sha256
    const found = await invoke<string | undefined>('file_hash', fileOf(run))
    // With no digest expected, whatever the shell computed is accepted and becomes the record's
    // digest.
    if (found && (!expected || found === expected)) return readyFields(size, found)
    // A failed removal is ignored, so the record is still marked as damaged and set back to zero
    // parts.
    await invoke('part_remove', fileOf(run)).catch(ignore)
    return DAMAGED
  }

  return {
    listen: (runOf) =>
      listen<DownloadEvent>('download://event', (event) => {
        // Undefined when the page has no run for the key; the event is then dropped.
        const run = runOf(event.key)
        if (event.kind === 'progress') run?.progress(event)
        else if (event.kind === 'restarted') run?.restart()
        else run?.end(event)
      }),
    start(run) {
      const { key, url } = run.job
      const { bytesDone: offset, sha256, size } = run.record
      // Sent only when resuming with a known digest, in the quoted form of an entity tag. A server
      // whose file has changed then answers with the whole file instead of a mismatched rest.
      const if_range = offset > 0 && sha256 ? `"${sha256}"` : null
      return invoke('download_start', { job: { key, ...fileOf(run), url, offset, if_range, size, headers: {} } })
    },
    stop: ({ job }) => invoke('download_pause', { key: job.key }),
    conclude(outcome, run) {
      if (outcome.kind !== 'failed') {
        if (outcome.kind === 'done') return verify(outcome.stored, run)
        // Bytes past the last whole part are not counted: two and a half parts stored are recorded
        // as two.
        return { state: 'paused', reason: abortReason(run.signal), ...wholeParts(outcome.stored) }
      }
      // Thrown rather than returned, so that nativeDownloader leaves the record's state alone
      // while the caller gets a new address.
      if (outcome.status === 403 || outcome.status === 410) throw new UrlGoneError(outcome.status)
      return {
        state: 'paused',
        reason: /no space/i.test(outcome.reason) ? 'no_space' : 'network',
        ...wholeParts(run.stored),
      }
    },
    async resume() {
      const { downloads } = await tables()
      const jobs: DownloadJob[] = []
      for (const { key, url } of await invoke<{ key: string; url: string }[]>('download_resume_all')) {
        const record = await downloads.get(key)
        // A transfer without a record could not be saved anywhere, so the shell is told to drop
        // it.
        if (record) jobs.push({ key, url, requestedAt: record.createdAt, wifiOnly: false })
        else await invoke('download_cancel', { key }).catch(ignore)
      }
      return jobs
    },
  }
}
