/*
 * Deletes or replaces titles in a chain of steps and remembers every action, newest first. start
 * plans the steps for each target and, unless it is a dry run, hands them to run, which calls take
 * for each one. retry sends an unfinished action through run again, where finished steps are
 * passed over. The history and the job list are worked out from the same stored actions.
 */
import { randomUUID } from 'node:crypto'
import type {
  AutomationApp,
  CleanupAction,
  CleanupHistoryDoc,
  CleanupRequestItem,
  CleanupStep,
  CleanupStepKind,
} from '#admin/cleanup/records.ts'
import { libraryManagerByKind } from '#admin/cleanup/tables.ts'
import type { AdminJob } from '#admin/jobs/records.ts'
import type { ServiceId } from '#admin/services/records.ts'
import { absent, refuse } from '../../handlers.ts'
import { type Household, iso } from '../../household.ts'
import type { Library } from '../../library/library.ts'
import { DAY } from '../../library/titles/entries.ts'
import type { Services } from '../integrations/services.ts'
import { deleteFiles, savedByReplacing, shrinkFiles, sizeOf, type Target, targetOf } from './targets.ts'

type Automation = () => Record<AutomationApp, boolean>

/** The companion services that answer. */
export function automationOf(services: Services): ReturnType<Automation> {
  // A service without a health record counts as not answering.
  const answers = (id: ServiceId) => services.health(id)?.reachable === true
  return {
    radarr: answers('radarr'),
    sonarr: answers('sonarr'),
    lidarr: answers('lidarr'),
    request_service: answers('requests'),
    download_client: answers('download_client'),
  }
}

export type Order = Pick<CleanupAction, 'action' | 'dry_run' | 'trigger' | 'by'>

/** An action with what it was asked to do, which a retry needs. */
interface Stored extends CleanupAction {
  requests: CleanupRequestItem[]
}

const HISTORY_DAYS = 90

/**
 * The order is the order of work, and a failing step holds back those after it for the same title.
 */
export const stepsOf: Record<CleanupAction['action'], CleanupStepKind[]> = {
  delete: ['resolve', 'arr', 'torrents', 'request_service', 'engine'],
  replace: ['resolve', 'profile', 'search'],
}

/**
 * Steps listed here are skipped at planning when their service does not answer. The library
 * manager depends on the kind of title and is checked in take.
 */
const helpers: Partial<Record<CleanupStepKind, AutomationApp>> = {
  torrents: 'download_client',
  request_service: 'request_service',
}

export const NO_ANSWER = 'The service did not answer within 30 seconds'

export type Actions = ReturnType<typeof createActions>

/** Deleting and replacing step by step, and the history of it. */
export function createActions({ now }: Household, library: Library, automation: Automation, past: CleanupAction[]) {
  // Past actions come without requests, which is also how the job list tells them apart.
  const actions: Stored[] = past.map((action) => ({ ...action, requests: [] }))
  let failing: CleanupStepKind | undefined

  function plan(action: Order['action'], { title, going }: Target): CleanupStep[] {
    return stepsOf[action].map((step) => {
      const helper = helpers[step]
      const item_id = title.item.id
      if (helper && !automation()[helper]) return { item_id, step, state: 'skipped', detail: 'Not connected' }
      return { item_id, step, state: 'planned', ...(step === 'resolve' && { detail: `Files: ${going.length}` }) }
    })
  }

  /** Answers what went wrong, if anything. */
  function take(action: Stored, { item_id, step }: CleanupStep): string | undefined {
    // The failure is cleared as it strikes, so a retry gets past this step.
    if (step === failing) {
      failing = undefined
      return NO_ANSWER
    }
    const request = action.requests.find((each) => each.item_id === item_id)
    // Looked up afresh from the library, so a retry works on what is there at that time.
    const target = request && targetOf(library, request)
    // Only these two steps change the library; the others succeed without doing anything.
    if (!target || (step !== 'arr' && step !== 'search')) return
    if (!automation()[libraryManagerByKind[target.kind]]) return 'Not connected'
    // Added up over titles and retries. Nothing is counted twice, as a step that is done is not
    // taken again.
    action.freed_bytes = (action.freed_bytes ?? 0) + (step === 'arr' ? sizeOf(target) : savedByReplacing(target))
    if (step === 'arr') deleteFiles(library, target)
    else shrinkFiles(library, target)
  }

  /** Takes the steps that are left; a title stops at the one that fails. */
  function run(action: Stored): void {
    // Kept by title, so one failure does not hold up the others. If torrents fails for the first
    // of two deleted titles, its later steps stay planned while the second title is finished.
    const stopped = new Set<string>()
    action.steps = action.steps.map((step) => {
      if (step.state === 'done' || step.state === 'skipped' || stopped.has(step.item_id)) return step
      // The detail is taken off because it may be the fault of an earlier try; only a planned step
      // keeps its own, such as "Files: 3".
      const { detail, ...bare } = step
      const fault = take(action, step)
      if (!fault) return { ...bare, state: 'done', ...(step.state === 'planned' && detail && { detail }) }
      stopped.add(step.item_id)
      return { ...bare, state: 'failed', detail: fault }
    })
    // With a failure, freed bytes decide: some make the action partial, none make it failed.
    action.state = stopped.size === 0 ? 'done' : action.freed_bytes ? 'partial' : 'failed'
    // Fills in the expected amount only when no step has counted any; a counted 0 stays.
    if (action.state === 'done') action.freed_bytes ??= action.expected_bytes
  }

  const shown = ({ requests: _, ...action }: Stored): CleanupAction => action

  return {
    start(order: Order, targets: Target[], at = now()): CleanupAction {
      const gain = order.action === 'delete' ? sizeOf : savedByReplacing
      const action: Stored = {
        ...order,
        id: randomUUID(),
        created_at: iso(at),
        state: 'done',
        items: targets.map(({ title: { item } }) => ({ item_id: item.id, title: item.name })),
        requests: targets.map(({ request }) => request),
        expected_bytes: targets.reduce((sum, target) => sum + gain(target), 0),
        steps: targets.flatMap((target) => plan(order.action, target)),
      }
      // A dry run keeps its steps as planned and frees nothing, though its state already reads
      // done.
      if (!order.dry_run) run(action)
      actions.unshift(action)
      return shown(action)
    },

    retry(id: string): CleanupAction {
      const action = actions.find((each) => each.id === id) ?? absent()
      if (action.dry_run || action.state === 'done') throw refuse(409, 'cleanup_not_retriable')
      run(action)
      return shown(action)
    },

    history(): CleanupHistoryDoc {
      const freed = (some: Stored[]) => some.reduce((sum, { freed_bytes = 0 }) => sum + freed_bytes, 0)
      // The last 90 days including today, oldest first. Actions from before that still count in
      // the total.
      const days = Array.from({ length: HISTORY_DAYS }, (_, i) => iso(now() - i * DAY).slice(0, 10)).reverse()
      return {
        days: days.map((day) => ({ day, freed_bytes: freed(actions.filter((one) => one.created_at.startsWith(day))) })),
        freed_total_bytes: freed(actions),
        items: actions.map(shown),
      }
    },

    /** What was really done since the server started, as the list of background jobs shows it. */
    jobs: (): AdminJob[] =>
      actions
        .filter(({ requests, dry_run }) => requests.length > 0 && !dry_run)
        .map(({ id, items, state, steps, created_at }) => ({
          id,
          kind: 'cleanup',
          title: items.map(({ title }) => title).join(', '),
          references: 0,
          attempts: 1,
          state: state === 'done' ? 'done' : 'failed',
          created_at,
          updated_at: created_at,
          progress: steps.filter((step) => step.state === 'done' || step.state === 'skipped').length / steps.length,
        })),

    // Stays set until a step of this kind is next taken, in whichever action that is.
    failOnce(step: CleanupStepKind): void {
      failing = step
    },
  }
}
