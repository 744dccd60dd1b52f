import type { Message } from '#core/api/errors.ts'
import { errorMessage } from '#core/api/present.ts'
import { appendNewById } from '#core/lists/merge-pages.ts'
import { Attempt } from '#core/ui/attempt.svelte.ts'
import type { AdminApi } from '../api.ts'
import { AdminDoc } from '../doc.svelte.ts'
import type { NoteAuth } from '../halt.ts'
import type { AdminJob, AdminJobKind, AdminJobState, JobLimits, JobUsage } from './records.ts'
import { jobsQuery } from './rules.ts'

type JobsApi = Pick<AdminApi, 'jobs' | 'cancelJob'>

interface Listing {
  jobs: AdminJob[]
  next: string | undefined
}

/** However far somebody has paged, a refresh reads no more. */
const MAX_PAGES = 10

/**
 * The server's queue as the jobs tab shows it. Whatever changes the listing drops the refresh that is under way, so
 * that a further page or a cancel is never undone.
 */
export class JobsBoard {
  filters = $state.raw<{ kind?: AdminJobKind | undefined; state?: AdminJobState | undefined }>({})
  usage = $state.raw<JobUsage[]>([])
  limits = $state.raw<JobLimits>()
  readonly paging: Attempt
  readonly cancelling: Attempt
  /** The job that `cancelling` speaks of. */
  cancelled = $state<string>()

  #api: JobsApi
  #listing: AdminDoc<Listing>

  constructor(api: JobsApi, onHalt: NoteAuth) {
    const refused = (error: unknown) => (onHalt(error) ? undefined : errorMessage(error))
    this.#api = api
    this.#listing = new AdminDoc((signal) => this.#gather(signal), onHalt)
    this.paging = new Attempt(refused)
    this.cancelling = new Attempt(refused)
  }

  get jobs(): AdminJob[] {
    return this.#listing.data?.jobs ?? []
  }

  get next(): string | undefined {
    return this.#listing.data?.next
  }

  /** An answer for the present filters has come. */
  get loaded(): boolean {
    return this.#listing.data !== undefined
  }

  get failure(): Message | undefined {
    const { error } = this.#listing
    if (!error) return this.paging.failure
    return this.loaded ? { key: 'admin.jobs.refreshFailed' } : errorMessage(error)
  }

  /** Rejects when it fails, so that a poller backs off. */
  refresh(): Promise<void> {
    return this.#listing.load()
  }

  filter(kind: AdminJobKind | undefined, state: AdminJobState | undefined): void {
    this.filters = { kind, state }
    this.paging.clear()
    this.cancelling.clear()
    this.#listing.reset()
    void this.#listing.reload()
  }

  async more(): Promise<void> {
    const { filters, next } = this
    if (!next) return
    await this.paging.run(async () => {
      const page = await this.#page(next)
      if (filters !== this.filters) return
      this.#listing.update(({ jobs }) => ({ jobs: appendNewById(jobs, page.items), next: page.next_cursor }))
    })
    if (filters !== this.filters) this.paging.clear()
  }

  cancel({ id }: AdminJob): Promise<boolean> {
    return this.cancelling.run(async () => {
      this.cancelled = id
      const ended = await this.#api.cancelJob(id)
      this.#listing.update(({ jobs, next }) => ({ jobs: jobs.map((job) => (job.id === id ? ended : job)), next }))
    })
  }

  #page(cursor?: string) {
    return this.#api.jobs(jobsQuery(this.filters.kind, this.filters.state, cursor))
  }

  /** Reads as many jobs as are shown. */
  async #gather(signal: AbortSignal): Promise<Listing> {
    const depth = this.jobs.length
    const first = await this.#page()
    let { items: jobs, next_cursor: next } = first
    for (let pages = 1; pages < MAX_PAGES && next && jobs.length < depth && !signal.aborted; pages++) {
      const page = await this.#page(next)
      jobs = appendNewById(jobs, page.items)
      next = page.next_cursor
    }
    if (!signal.aborted) {
      this.usage = first.usage ?? this.usage
      this.limits = first.limits ?? this.limits
      this.paging.clear()
    }
    return { jobs, next }
  }
}
