import { changeDownload, type Fields, fromTransfer, mayBegin, withFields } from '../storage/change.ts'
import type { Downloader, DownloadJob, DownloadProgress, Tables } from '../storage/contract.ts'
import { ignore, UrlGoneError } from '../storage/errors.ts'
import { FS_PART_SIZE } from '../storage/fs-adapter.ts'
import type { DownloadRecord } from '../storage/records.ts'

/** One transfer, from the page's side. */
export interface Run<Outcome> {
  job: DownloadJob
  signal: AbortSignal
  /** As it was when the transfer began. */
  record: DownloadRecord
  /** What the shell last said it has stored. */
  stored: number
  progress(progress: DownloadProgress): void
  /** The shell began again from the first byte. */
  restart(): void
  end(outcome: Outcome): void
}

/** What differs between the downloaders of the shells. */
export interface NativeTransfers<Outcome> {
  /** Passes the shell's events to the run of their key. */
  listen(runOf: (key: string) => Run<Outcome> | undefined): Promise<unknown>
  start(run: Run<Outcome>): Promise<unknown>
  stop(run: Run<Outcome>): Promise<unknown>
  /** What an outcome makes of the record. */
  conclude(outcome: Outcome, run: Run<Outcome>): Fields | Promise<Fields>
  resume(): Promise<DownloadJob[]>
}

/** A transfer goes on from the last whole part. */
export function wholeParts(bytes: number): { parts: number; bytesDone: number } {
  const parts = Math.floor(bytes / FS_PART_SIZE)
  return { parts, bytesDone: parts * FS_PART_SIZE }
}

export const readyFields = (size: number, sha256: string): Fields => ({
  state: 'ready',
  reason: undefined,
  sha256,
  size,
  bytesDone: size,
  parts: Math.ceil(size / FS_PART_SIZE),
})

export const DAMAGED: Fields = { state: 'failed', reason: 'integrity', ...wholeParts(0) }

const EMPTY: Fields = { backend: 'fs', partSize: FS_PART_SIZE, ...wholeParts(0), hash: undefined }

function begun(stored: DownloadRecord): Fields | undefined {
  if (!mayBegin(stored)) return
  const fits = stored.backend === 'fs' && stored.partSize === FS_PART_SIZE
  return { state: 'downloading', reason: undefined, ...(fits ? {} : EMPTY) }
}

/** An address that has run out is replaced at once. After a refusal the record must not go on saying "downloading". */
const brokenOff = (error: { code?: unknown } | undefined): Fields =>
  error instanceof UrlGoneError ? {} : { state: 'paused', reason: error?.code === 'ENOSPC' ? 'no_space' : 'network' }

/** Transfers that the shell runs, also while the page sleeps; the page keeps their records. */
export function nativeDownloader<Outcome>(shell: NativeTransfers<Outcome>, tables: () => Promise<Tables>): Downloader {
  const runs = new Map<string, Run<Outcome>>()
  let listening: Promise<unknown> | undefined

  async function listen(): Promise<void> {
    try {
      listening ??= shell.listen((key) => runs.get(key))
      await listening
    } catch (error) {
      listening = undefined
      throw error
    }
  }

  /** Answers what the shell's outcome makes of the record. */
  async function transfer(run: Run<Outcome>): Promise<Fields> {
    const { job, signal } = run
    const ended = new Promise<Outcome>((resolve) => {
      run.end = resolve
    })
    const stop = () => void shell.stop(run).catch(ignore)
    runs.set(job.key, run)
    try {
      await shell.start(run)
      // Only now does the shell know what it is asked to stop.
      if (signal.aborted) stop()
      else signal.addEventListener('abort', stop)
      return await shell.conclude(await ended, run)
    } finally {
      signal.removeEventListener('abort', stop)
      if (runs.get(job.key) === run) runs.delete(job.key)
    }
  }

  return {
    resume: shell.resume,
    async run(job, signal, onProgress) {
      await listen()
      const { downloads } = await tables()
      const record = await changeDownload(downloads, job.key, begun)
      if (!record) throw new Error(`download ${job.key} has no record`)
      if (!mayBegin(record)) return record

      const save = (fields: Fields) =>
        changeDownload(downloads, job.key, (stored) => fromTransfer(record, stored, fields))

      const run: Run<Outcome> = {
        job,
        signal,
        record,
        stored: record.bytesDone,
        end: ignore,
        progress({ bytes, stored, size }) {
          this.stored = stored
          onProgress({ bytes, stored: wholeParts(stored).bytesDone, size: size || record.size })
        },
        restart() {
          this.stored = 0
          save(EMPTY).catch(ignore)
        },
      }
      const outcome = await transfer(run).catch(async (error) => {
        await save({ ...brokenOff(error), ...wholeParts(run.stored) }).catch(ignore)
        throw error
      })
      const fields = { ...outcome, hash: undefined }
      return (await save(fields)) ?? withFields(record, fields)
    },
  }
}
