/*
 * Plays a background queue over 130 sample jobs that are made once, when the feature is created.
 * No timer runs: the handlers and the two summaries first call `moveOn`, which credits the time
 * since the last look, finishes running jobs and starts due ones. Jobs are changed in place, so
 * the list, the counts and the cancel handler agree. What `cleanups` returns joins the list alone;
 * it is neither counted nor cancellable here.
 */
import { GIB } from '#admin/amounts.ts'
import type { JobsExchanges } from '#admin/exchanges.ts'
import type { AdminJob, AdminJobKind, AdminJobState, JobUsage } from '#admin/jobs/records.ts'
import { isActiveJob, jobPresetKeys } from '#admin/jobs/rules.ts'
import type { RunningJob } from '#admin/resources/records.ts'
import { absent, type Handlers, refuse } from '../handlers.ts'
import { type Household, iso } from '../household.ts'
import type { Library } from '../library/library.ts'
import { page } from '../library/pages.ts'
import { randomOf } from '../library/random.ts'
import { DAY } from '../library/titles/entries.ts'
import { HOUR, MINUTE } from './load.ts'

/**
 * How long a job takes from 0 to 1, and so the divisor that turns elapsed time into progress.
 */
const JOB_MS = 20 * MINUTE
const AT_ONCE = 2
const CANCELLED = 'canceled by an administrator'

/**
 * States of the first eight jobs, newest first. Two of them are running, which already fills
 * `AT_ONCE`.
 */
const newest: AdminJobState[] = ['running', 'queued', 'running', 'paused', 'queued', 'failed', 'queued', 'cancelled']
const kinds: AdminJobKind[] = ['prepare', 'prepare', 'markers', 'prepare', 'cleanup']
const failures = ['The source file could not be read.', 'interrupted: the server stopped at 03:12']
/** What the first accounts hold: all of the allowance, nearly all, and little. */
const holdings = [
  { queued: 20, bytes: 100 * GIB },
  { queued: 17, bytes: 88 * GIB },
  { queued: 2, bytes: 9 * GIB },
]

function sampleJobs(titles: string[], now: number): AdminJob[] {
  const random = randomOf('jobs')
  return Array.from({ length: 130 }, (_, i) => {
    const kind = kinds[i % kinds.length] as AdminJobKind
    // Past the first eight, multiples of 13 failed (13, 26, 39), multiples of 17 were cancelled
    // (17, 34, 51) and the others are done. Below 130 no index is a multiple of both.
    const state = newest[i] ?? (i % 13 === 0 ? 'failed' : i % 17 === 0 ? 'cancelled' : 'done')
    const created = now - (i + 1) * 35 * MINUTE
    // True for index 6 alone. That job has one attempt behind it, an error, and a `run_after` an
    // hour ahead, so `moveOn` passes it over until then.
    const retries = state === 'queued' && i > 5
    return {
      id: `job-${130 - i}`,
      kind,
      state,
      ...(kind !== 'cleanup' && { title: random.pick(titles) }),
      ...(kind === 'prepare' && { preset: random.pick(Object.keys(jobPresetKeys).slice(0, 7)) }),
      references: kind === 'prepare' && isActiveJob({ state }) ? random.whole(1, 3) : 0,
      progress: state === 'done' ? 1 : state === 'queued' ? 0 : random.between(0.1, 0.6),
      ...((state === 'failed' || retries) && { last_error: random.pick(failures) }),
      ...(state === 'cancelled' && { last_error: CANCELLED }),
      ...(retries && { run_after: iso(now + HOUR) }),
      attempts: state === 'failed' ? 3 : state === 'queued' && !retries ? 0 : 1,
      created_at: iso(created),
      updated_at: iso(created + JOB_MS),
    }
  })
}

export type Jobs = ReturnType<typeof jobsFeature>

/** The background queue. It moves on by the clock whenever somebody looks. */
export function jobsFeature({ now, accounts, limits }: Household, library: Library, cleanups: () => AdminJob[]) {
  let looked = now()
  const jobs = sampleJobs(
    library.listTitles().map(({ item }) => item.name),
    looked,
  )
  const inState = (wanted: AdminJobState) => jobs.filter(({ state }) => state === wanted)

  function moveOn(): void {
    const at = now()
    for (const job of inState('running')) {
      // A job at 0.4 last looked at 6 minutes ago gains 6 / 20 and stands at 0.7. The cap at 1 is
      // what makes the exact comparison below work.
      const progress = Math.min(1, job.progress + (at - looked) / JOB_MS)
      Object.assign(job, { progress, updated_at: iso(at) }, progress === 1 && { state: 'done', references: 0 })
    }
    // Running jobs were settled first, so the places they freed can be filled in this same pass. A
    // retry whose `run_after` lies ahead is not due.
    const due = inState('queued').filter(({ run_after }) => !run_after || Date.parse(run_after) <= at)
    // `jobs` is newest first, so reversing starts the oldest due job first. It reverses a filtered
    // copy, not `jobs` itself. With two still running the slice is empty.
    for (const job of due.reverse().slice(0, AT_ONCE - inState('running').length)) {
      Object.assign(job, { state: 'running', attempts: job.attempts + 1, updated_at: iso(at) })
    }
    // Moved last, since the progress above is measured from the previous look.
    looked = at
  }

  // Matched by position: the first three accounts get a row, later ones none.
  const usage = (): JobUsage[] =>
    [...accounts.values()].flatMap(({ id, email }, i) => (holdings[i] ? { account_id: id, email, ...holdings[i] } : []))

  const handlers: Handlers<JobsExchanges> = {
    '/admin/jobs': {
      get({ query }) {
        moveOn()
        // Without a filter the field is compared with itself, so the job passes.
        const fits = (job: AdminJob, field: 'kind' | 'state') => (query.text(field) ?? job[field]) === job[field]
        // Spreading makes a new array, so the sort leaves the order of `jobs` alone, which
        // `moveOn` relies on.
        const found = [...cleanups(), ...jobs]
          .filter((job) => fits(job, 'kind') && fits(job, 'state'))
          .sort((a, b) => Date.parse(b.created_at) - Date.parse(a.created_at))
        const listed = page(found, ({ id }) => id, query.number('limit') ?? 50, query.text('cursor'))
        const { offline_queued_per_account: queued_per_account, offline_bytes_per_account: bytes_per_account } =
          limits.values
        return { ...listed, usage: usage(), limits: { queued_per_account, bytes_per_account } }
      },
    },
    '/admin/jobs/{job_id}/cancel': {
      post({ path }) {
        // Brings the job up to date first: one that has finished by the clock is refused below,
        // not cancelled.
        moveOn()
        const job = jobs.find(({ id }) => id === path.job_id) ?? absent()
        if (!isActiveJob(job)) throw refuse(409, 'job_ended')
        const end = { state: 'cancelled', references: 0, last_error: CANCELLED, updated_at: iso(now()) } as const
        return Object.assign(job, end)
      },
    },
  }

  return {
    queue() {
      moveOn()
      const failed = inState('failed').filter(({ updated_at }) => now() - Date.parse(updated_at) < DAY)
      return { pending: inState('queued').length, failed_24h: failed.length }
    },
    running(): RunningJob[] {
      moveOn()
      return inState('running').map(({ id, kind, title, progress }) => ({
        id,
        kind,
        progress_pct: progress * 100,
        ...(title && { title }),
      }))
    },
    handlers,
  }
}
