/*
 * Drives a single update run through its states by the household's clock. `catchUp` is the engine:
 * it asks `nextState` for each step that has fallen due and passes the answer to `enter`, which
 * carries out what the new state entails. It runs on clock advances, on reading the current run
 * and on a timer, so a late call makes up all missed steps. Finishing clears the run and reports
 * it to the surroundings.
 */
import { type ProductId, productNames } from '#admin/products.ts'
import { isRunFinished, runSteps } from '#admin/updates/model.ts'
import type { UpdateDownloadCause, UpdateRun, UpdateRunState } from '#admin/updates/records.ts'
import type { NotificationKind } from '#notifications/kinds.ts'
import { type Household, iso } from '../../household.ts'

const STEP_MS = 2000
const DOWNLOAD_TRIES = 3

/** What goes wrong in the runs from now on. */
export interface Mishaps {
  download?: UpdateDownloadCause
  /** The new version does not come up. */
  unhealthy?: boolean
}

/**
 * Asked again at each use, so changes to settings, streams or mishaps reach a run already under
 * way.
 */
interface Surroundings {
  mishaps(): Mishaps
  streams(): number
  drainMinutes(): number
  backUp(): void
  install(service: ProductId, version: string): void
  finished(run: UpdateRun): void
}

/** Takes one run at a time through its states, a step every few seconds of the server's clock. */
export function createRunner({ now, onAdvance, settings, notify }: Household, around: Surroundings) {
  let run: UpdateRun | undefined
  // When the next step falls due, which may lie behind the clock until `catchUp` runs.
  let due = 0
  let timer: NodeJS.Timeout | undefined

  function tell({ services: [service = 'orvan'], target, reason }: UpdateRun, kind: NotificationKind): void {
    notify('admins', kind, { service: productNames[service] ?? service, version: target, ...(reason && { reason }) })
  }

  function enter(current: UpdateRun, state: UpdateRunState, at: number): void {
    // Clears `waiting`, which is meaningful just for the state being left.
    Object.assign(current, { state, updated_at: iso(at), waiting: undefined })
    if (state === 'draining') {
      current.drain_since = iso(at)
      settings.updating = true
    }
    if (state === 'backing_up') {
      around.backUp()
      tell(current, 'update.started')
    }
    if (state === 'done') {
      // Versions change here and nowhere earlier, so a failed, canceled or rolled back run has
      // none to restore.
      for (const { service, to_version } of current.steps) around.install(service, to_version)
      tell(current, 'update.finished')
    }
    if (state === 'rolled_back') tell(current, 'update.rolled_back')
    if (!isRunFinished(state)) return
    current.finished_at = iso(at)
    settings.updating = false
    // Also what stops the loop in `catchUp`.
    run = undefined
    clearInterval(timer)
    around.finished(current)
  }

  function waitForStreams(current: UpdateRun, at: number): undefined {
    current.waiting = `${around.streams()} playing`
    const overdue = at - Date.parse(current.drain_since ?? '') >= around.drainMinutes() * 60_000
    // Tested before `admin_asked` is set below, so the notice goes out once per run, however long
    // the wait lasts.
    if (overdue && !current.admin_asked) tell(current, 'update.drain_waiting')
    current.admin_asked ||= overdue
  }

  /** A try fails, the next one is announced and made, until there are none left. */
  function failDownload(current: UpdateRun, cause: UpdateDownloadCause, at: number): 'failed' | undefined {
    // Each failure takes two steps: one announces the retry with `next_at`, the next makes it with
    // `retrying` set. Attempts therefore run 1, 1, 2, 2, 3, and the fifth step gives up without
    // announcing another.
    const { attempt = 0, next_at } = current.download ?? {}
    const download = { cause, limit: DOWNLOAD_TRIES, retrying: !!next_at, attempt: next_at ? attempt : attempt + 1 }
    const gaveUp = download.attempt === DOWNLOAD_TRIES
    current.download = next_at || gaveUp ? download : { ...download, next_at: iso(at + STEP_MS) }
    return gaveUp ? 'failed' : undefined
  }

  /** Nothing while the run stays where it is. */
  function nextState(current: UpdateRun, at: number): UpdateRunState | undefined {
    const { state } = current
    const { download, unhealthy } = around.mishaps()
    // Returns `undefined`, so the run stays; with `proceed` set or nothing playing it falls
    // through to the next state.
    if (state === 'draining' && !current.proceed && around.streams() > 0) return waitForStreams(current, at)
    if (state === 'pulling' && download) return failDownload(current, download, at)
    // A download that recovers must not carry its old failure onward.
    if (state === 'pulling') delete current.download
    if (state === 'health_gate' && unhealthy) {
      current.reason = 'It did not answer after the restart.'
      return 'rolling_back'
    }
    // Rolling back is a branch off the ordinary order, so its end is named here.
    return state === 'rolling_back' ? 'rolled_back' : runSteps[runSteps.indexOf(state) + 1]
  }

  function catchUp(): UpdateRun | undefined {
    // Steps are stamped with their own due time, not the present. Advancing by 60 seconds thus
    // works through 30 steps, two seconds apart. `run` is tested each round because `enter` may
    // clear it.
    for (; run && due <= now(); due += STEP_MS) {
      const state = nextState(run, due)
      if (state) enter(run, state, due)
    }
    return run
  }
  onAdvance(catchUp)

  return {
    current: catchUp,
    // The caller must make sure no run is under way, as this replaces it unasked. The object
    // passed in is changed step by step and later becomes the history entry.
    start(planned: UpdateRun): undefined {
      run = planned
      due = now() + STEP_MS
      // Viewers get their playback back also when no administrator is looking.
      timer = setInterval(catchUp, STEP_MS).unref()
    },
    cancel: (current: UpdateRun): undefined => void enter(current, 'canceled', now()),
  }
}
