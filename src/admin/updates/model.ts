import { type UpdateBlockRule, updateBlockRules } from '#notifications/kinds.ts'
import type { Tone } from '../parts/tones.ts'
import type { ProductId } from '../products.ts'
import type { ServiceUpdate, UpdateRun, UpdateRunState, UpdatesStatus } from './records.ts'

/** Before the backup starts. */
const cancelableRunStates: readonly UpdateRunState[] = ['planned', 'verifying', 'waiting_idle', 'draining']

/** The way of a run that goes well. */
export const runSteps: readonly UpdateRunState[] = [
  ...cancelableRunStates,
  'backing_up',
  'pulling',
  'recreating',
  'health_gate',
  'handover',
  'done',
]

const failedRunStates: readonly UpdateRunState[] = ['failed', 'canceled', 'rolled_back', 'rollback_failed']

const updateProductOrder: readonly ProductId[] = [
  'orvan',
  'jellyfin',
  'rendvik',
  'seerr',
  'radarr',
  'sonarr',
  'lidarr',
  'prowlarr',
  'qbittorrent',
]

/** `rolling_back`, and a state that a newer server made up, are still under way. */
export const isRunFinished = (state: UpdateRunState): boolean => state === 'done' || failedRunStates.includes(state)

export const runTone = (state: UpdateRunState): Tone =>
  state === 'done' ? 'ok' : state === 'failed' || state === 'rollback_failed' ? 'bad' : 'warn'

/** 0 to 1. */
export const runProgress = (state: UpdateRunState): number =>
  Math.max(0, runSteps.indexOf(state)) / (runSteps.length - 1)

export const isCancelableRun = ({ state }: Pick<UpdateRun, 'state'>): boolean => cancelableRunStates.includes(state)

/** The service by which a run is cancelled or told to go on. */
export const runMainService = ({ services }: Pick<UpdateRun, 'services'>): ProductId | undefined =>
  services.includes('orvan') ? 'orvan' : services.find((service) => updateProductOrder.includes(service))

export interface UpdaterFlags {
  shown: boolean
  usable: boolean
  /** A check for new versions may be started. */
  check: boolean
  running: boolean
}

export function updaterFlags({ updater, current_run }: UpdatesStatus): UpdaterFlags {
  const running = !!current_run && !isRunFinished(current_run.state)
  const usable = updater.configured && updater.reachable
  return { shown: updater.configured, usable, check: usable && updater.feed_configured && !running, running }
}

export function updatesNeedPolling(status?: UpdatesStatus): boolean {
  if (!status) return false
  const { running, shown, usable } = updaterFlags(status)
  return running || (shown && !usable)
}

export const canApply = (row: ServiceUpdate, { usable, running }: UpdaterFlags): boolean =>
  usable && !running && row.can_apply && !!row.target

export const canRollback = (row: ServiceUpdate, { usable, running }: UpdaterFlags): boolean =>
  usable && !running && row.can_rollback

export const isKnownBlockRule = (rule: string): rule is UpdateBlockRule =>
  updateBlockRules.some((known) => known === rule)

const placeOf = (service: ProductId) =>
  updateProductOrder.includes(service) ? updateProductOrder.indexOf(service) : updateProductOrder.length

/** Services outside the order come last, as they were received. */
export const byProductOrder = <Row extends { service: ProductId }>(rows: readonly Row[]): Row[] =>
  [...rows].sort((a, b) => placeOf(a.service) - placeOf(b.service))

/** The products whose mode can be chosen. */
export const updateProducts = ({ services, settings }: UpdatesStatus): ProductId[] =>
  updateProductOrder.filter(
    (product) => services.some(({ service }) => service === product) || product in (settings?.modes ?? {}),
  )
