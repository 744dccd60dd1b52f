/*
 * Supplies the sample versions, offers, settings and past runs that the update feature starts
 * from, and the constructor for new runs. What belongs to one household is built anew by a
 * function, since installed versions and history are changed later; the offers and tested versions
 * are shared constants and must not be modified.
 */
import type { ProductId } from '#admin/products.ts'
import type { CompatMatrixEntry, ServiceUpdate, UpdateRun, UpdateSettings, UpdateStep } from '#admin/updates/records.ts'
import { iso } from '../../household.ts'
import { DAY } from '../../library/titles/entries.ts'

/** What the feed offers for a service. Without a target it cannot be applied by itself. */
export type Offer = Pick<ServiceUpdate, 'target' | 'change' | 'compat_reason' | 'path' | 'blocked'> & {
  /**
   * The newest version known, which may exist without a `target`; companions are moved to this
   * one.
   */
  available: string
  breaking?: true
  /**
   * Services that move in the same run. Each needs its own entry in `offers`, or its new version
   * comes out empty.
   */
  companions?: ProductId[]
}

/** Besides the server itself, whose version is in the household's settings. */
export const sampleInstalled = (): Partial<Record<ProductId, string>> => ({
  jellyfin: '10.11.2',
  rendvik: '0.8.4',
  seerr: '3.0.1',
  radarr: '5.28.0',
  sonarr: '4.0.15',
  'orvan-updater': '0.1.0',
})

/**
 * Jellyfin and the updater have no entry, so nothing is offered for them. Radarr's block is
 * written out here rather than computed from `testedVersions`, so its 5.28.0 has to be kept equal
 * in both.
 */
export const offers: Partial<Record<ProductId, Offer>> = {
  orvan: {
    available: '1.0.0',
    target: '1.0.0',
    change: 'major',
    breaking: true,
    path: ['0.2.0', '0.9.0', '1.0.0'],
    companions: ['rendvik'],
  },
  rendvik: { available: '1.0.0', change: 'major', compat_reason: 'it comes with Orvan 1.0.0' },
  seerr: { available: '3.1.0', target: '3.1.0', change: 'minor' },
  radarr: {
    available: '6.1.0',
    change: 'major',
    compat_reason: 'tested up to 5.28.0',
    blocked: { rule: 'out_of_range', detail: '6.1.0 is newer than 5.28.0' },
  },
  sonarr: { available: '4.0.16', target: '4.0.16', change: 'patch' },
}

/**
 * Handed on with the status. A version inside the range can still be bad, as sonarr's maximum
 * 4.1.2 is.
 */
export const testedVersions: CompatMatrixEntry[] = [
  { service: 'jellyfin', min: '10.10.0', max: '10.11.2', recommended: '10.11.2' },
  { service: 'rendvik', min: '0.8.0', max: '1.0.0', recommended: '0.8.4' },
  { service: 'seerr', min: '3.0.0', max: '3.1.0', recommended: '3.1.0' },
  { service: 'radarr', min: '5.14.0', max: '5.28.0', recommended: '5.28.0' },
  {
    service: 'sonarr',
    min: '4.0.9',
    max: '4.1.2',
    recommended: '4.0.16',
    known_bad: [{ version: '4.1.2', reason: 'does not answer after a restart' }],
  },
]

/**
 * Seerr is off although it has a target, so it shows an offer that cannot be applied.
 */
export const sampleSettings = (): UpdateSettings => ({
  channel: 'stable',
  modes: {
    orvan: 'notify',
    jellyfin: 'auto',
    rendvik: 'notify',
    seerr: 'off',
    radarr: 'notify',
    sonarr: 'notify',
    'orvan-updater': 'auto',
  },
  window: { start: '03:00', end: '06:00' },
  drain_minutes: 30,
})

/** The first step names the run's target. */
export const newRun = (id: string, steps: [UpdateStep, ...UpdateStep[]], at: number): UpdateRun => ({
  id,
  kind: 'apply',
  trigger: 'manual',
  state: 'planned',
  updated_at: iso(at),
  target: steps[0].to_version,
  services: steps.map(({ service }) => service),
  steps,
  admin_asked: false,
  proceed: false,
  cleanup_blocked: false,
})

export function sampleHistory(now: number): UpdateRun[] {
  // The id is made from `days`, so two runs must not share a day. `more` is spread last to
  // override the planned state and, for the updater, the kind.
  const past = (
    days: number,
    [service, from_version, to_version]: [ProductId, string, string],
    more: Partial<UpdateRun>,
  ) => ({
    ...newRun(`run-${days}`, [{ service, from_version, to_version }], now - days * DAY),
    finished_at: iso(now - days * DAY),
    ...more,
  })
  // The same form in which the runner leaves a download it has given up: last attempt reached, no
  // retry.
  const download = { cause: 'registry_unavailable', attempt: 3, limit: 3, retrying: false } as const
  // Listed newest first, as the feature's searches expect.
  return [
    past(2, ['jellyfin', '10.11.1', '10.11.2'], { state: 'done', trigger: 'auto' }),
    past(3, ['jellyfin', '10.11.1', '10.11.2'], { state: 'failed', trigger: 'auto', download }),
    past(5, ['orvan-updater', '0.0.9', '0.1.0'], {
      state: 'done',
      kind: 'self_update',
      trigger: 'auto',
      cleanup_blocked: true,
    }),
    past(6, ['orvan', '0.1.0-rc.3', '0.1.0'], { state: 'done' }),
    past(12, ['sonarr', '4.0.15', '4.1.2'], { state: 'rolled_back', reason: 'It did not answer after the restart.' }),
  ]
}
