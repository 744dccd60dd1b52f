/*
 * Keeps the list of jobs that make a lighter copy of a title, and the settings they run under. No
 * work is done: a job moves from queued to running to done by comparing the clock with the time
 * its state began. That happens whenever `settle` is called, which the overview and saving do
 * first. Finishing a job or removing a finished one sets `has_copy` on the library entry, and the
 * prepared version follows from that flag.
 */
import { randomUUID } from 'node:crypto'
import type { PreparedVersionJob, VersionsSettings } from '#admin/versions/records.ts'
import { absent } from '../../handlers.ts'
import { type Household, iso } from '../../household.ts'
import type { Library } from '../../library/library.ts'
import { DAY, type Entry } from '../../library/titles/entries.ts'
import { versionsOf } from '../../playback/files.ts'

/**
 * Bytes, used as long as the settings name no budget.
 */
const AUTOMATIC_BUDGET = 120e9
const QUEUED_MS = 5000
const RUNNING_MS = 60_000

interface Job extends PreparedVersionJob {
  /** When its state came; only jobs that move on have it. */
  since?: number
}

/**
 * Finds the prepared version, which is there only for an entry with a copy.
 */
const copyOf = (entry: Entry) => versionsOf(entry).find(({ origin }) => origin === 'prepared')

/**
 * Gives the list one or more jobs in every state. None has a `since`, so `settle` passes them over
 * and they stay as they are. Where the library has too few films, `job` yields an empty list that
 * `flat` drops.
 */
function seedJobs(library: Library, now: number): Job[] {
  const films = library.listTitles().filter(({ item }) => item.kind === 'film')
  const job = (entry: Entry | undefined, facts: Omit<Job, 'job_id' | 'item_id'>) =>
    entry ? [{ job_id: `copy-${entry.item.id}`, item_id: entry.item.id, ...facts }] : []
  const [ready, plain] = [films.filter(copyOf), films.filter((film) => !copyOf(film))]
  return [
    job(ready[0], { state: 'done', preset: 'tablet', reason: 'continue', last_played_at: iso(now - 1.3 * DAY) }),
    job(ready[1], { state: 'done', preset: 'tablet', reason: 'watchlist' }),
    job(ready[2], { state: 'done', preset: 'tablet', reason: 'lite', last_played_at: iso(now - 9.1 * DAY) }),
    job(plain[7], { state: 'running', preset: 'phone', reason: 'continue' }),
    job(plain[8], { state: 'queued', preset: 'lite', reason: 'watchlist' }),
    job(plain[9], { state: 'paused', preset: 'phone', reason: 'lite' }),
    job(plain[10], { state: 'failed', preset: 'tablet', reason: 'admin' }),
    job(plain[11], { state: 'cancelled', preset: 'lite', reason: 'watchlist' }),
  ].flat()
}

/** The lighter copies that the server makes, one to a title. */
export function createCopies({ now }: Household, library: Library) {
  let jobs = seedJobs(library, now())
  let settings: VersionsSettings = {
    enabled: true,
    window: '01:00-07:00',
    parallel: 1,
    allow_software: false,
    presets: ['phone', 'tablet'],
  }

  function setCopy(item_id: string, has_copy: boolean): void {
    const entry = library.find(item_id)
    if (entry) library.put({ ...entry, has_copy })
  }

  // Asks as if the copy were there already, so a running job has a size to reserve. A title that
  // can't be found counts as 0.
  function sizeOf({ item_id }: Job): number {
    const entry = library.find(item_id)
    return (entry && copyOf({ ...entry, has_copy: true })?.file.size_bytes) ?? 0
  }

  /** Moves on the jobs whose time has come. */
  function settle(): void {
    // A budget of 0 stops all progress, while an absent one means the automatic budget and
    // doesn't.
    if (settings.budget_bytes === 0) return
    for (const job of jobs) {
      if (job.since === undefined) continue
      if (job.state === 'queued' && now() >= job.since + QUEUED_MS) {
        job.state = 'running'
        // Counts from when the wait ended, not from now, so one long jump works: at 70 seconds the
        // job starts at 5 and is done at 65, within the same call.
        job.since += QUEUED_MS
      }
      if (job.state === 'running' && now() >= job.since + RUNNING_MS) {
        job.state = 'done'
        setCopy(job.item_id, true)
      }
    }
  }

  return {
    settle,
    find: (id: string) => jobs.find(({ job_id }) => job_id === id) ?? absent(),

    overview() {
      settle()
      // Finished jobs count as used and running ones as reserved; the other states take no space.
      const bytes = (state: Job['state']) => jobs.reduce((sum, job) => sum + (job.state === state ? sizeOf(job) : 0), 0)
      const [used_bytes, reserved_bytes] = [bytes('done'), bytes('running')]
      const budget_bytes = settings.budget_bytes ?? AUTOMATIC_BUDGET
      return {
        jobs: jobs
          .filter(({ item_id }) => library.find(item_id))
          .map(({ since: _, ...job }) => ({ ...job, ...(job.state === 'done' && { size_bytes: sizeOf(job) }) })),
        settings,
        budget_bytes,
        used_bytes,
        reserved_bytes,
        free_bytes: Math.max(0, budget_bytes - used_bytes - reserved_bytes),
      }
    },

    save(next: VersionsSettings): void {
      // Time that has already passed is settled under the old settings before the new ones take
      // hold.
      settle()
      settings = next
    },

    prepare({ item: { id: item_id } }: Entry): void {
      // A finished job or one on its way is left alone. A job that stands still, such as a failed
      // or paused one, is replaced, which keeps one job to a title.
      if (jobs.some((job) => job.item_id === item_id && (job.state === 'done' || job.since))) return
      jobs = [
        ...jobs.filter((job) => job.item_id !== item_id),
        { job_id: randomUUID(), item_id, preset: 'tablet', state: 'queued', reason: 'admin', since: now() },
      ]
    },

    remove(job: Job): void {
      // Compares by identity, so the job must be the object that `find` returned.
      jobs = jobs.filter((each) => each !== job)
      if (job.state === 'done') setCopy(job.item_id, false)
    },
  }
}
