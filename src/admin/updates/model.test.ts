/*
 * Pins down the rules of `model.ts` and `settings-form.ts` with tables of plain values; nothing is
 * rendered or fetched. Run states go straight into the small predicates, whole statuses go through
 * `updaterFlags` before `canApply` and `canRollback`, and settings make the round trip through
 * their form. Fixtures are partial objects cast to the full types, so a function that starts to
 * read another field gets undefined here, not a type error.
 */
import { expect, test } from 'vitest'
import type { ProductId } from '../products.ts'
import {
  byProductOrder,
  canApply,
  canRollback,
  isCancelableRun,
  isRunFinished,
  runMainService,
  runProgress,
  runTone,
  updateProducts,
  updaterFlags,
  updatesNeedPolling,
} from './model.ts'
import type { ServiceUpdate, UpdateRunState, UpdaterStatus, UpdateSettings, UpdatesStatus } from './records.ts'
import { formToSettings, parseDrain, settingsToForm, windowError } from './settings-form.ts'

const statusOf = (updater: Partial<UpdaterStatus>, state?: UpdateRunState) =>
  ({
    updater: { configured: true, reachable: true, feed_configured: true, ...updater },
    ...(state && { current_run: { state } }),
  }) as UpdatesStatus

const settings: UpdateSettings = {
  channel: 'stable',
  modes: { sonarr: 'auto', 'orvan-updater': 'notify' },
  window: { start: '22:00', end: '02:00' },
}

// Progress is the index in `runSteps` over 9, the last index: `draining` stands at 3, `backing_up`
// at 4. States outside that list have index -1, which is raised to 0. `backing_up` is the first
// step that can no longer be cancelled.
test.each([
  ['draining', false, true, 'warn', 3 / 9],
  ['backing_up', false, false, 'warn', 4 / 9],
  ['done', true, false, 'ok', 1],
  ['rolling_back', false, false, 'warn', 0],
  ['rolled_back', true, false, 'warn', 0],
  ['rollback_failed', true, false, 'bad', 0],
  ['made_up' as UpdateRunState, false, false, 'warn', 0],
] as const)('a run that is %s', (state, ...expected) => {
  expect([isRunFinished(state), isCancelableRun({ state }), runTone(state), runProgress(state)]).toEqual(expected)
})

// `orvan` wins wherever it stands. Otherwise the order of the run's own list decides, not the
// product order: `radarr` is taken although `seerr` precedes it in `updateProductOrder`.
test.each<[ProductId[], ProductId | undefined]>([
  [['jellyfin', 'orvan'], 'orvan'],
  [['updater-proxy', 'radarr', 'seerr'], 'radarr'],
  [['orvan-updater'], undefined],
])('the main service of %j is %s', (services, main) => {
  expect(runMainService({ services })).toBe(main)
})

// Polling goes on while a run is under way or a configured updater cannot be reached; one that is
// not configured is left alone. A missing feed stops only the check, since applying and rolling
// back do not look at it.
test.each([
  ['idle', statusOf({}, 'rolled_back'), { poll: false, check: true, act: true }],
  ['rolling back', statusOf({}, 'rolling_back'), { poll: true, check: false, act: false }],
  ['unreachable', statusOf({ reachable: false }), { poll: true, check: false, act: false }],
  ['not configured', statusOf({ configured: false, reachable: false }), { poll: false, check: false, act: false }],
  ['without a feed', statusOf({ feed_configured: false }), { poll: false, check: false, act: true }],
])('an updater that is %s', (_, status, { poll, check, act }) => {
  const flags = updaterFlags(status)
  const row = { can_apply: true, can_rollback: true, target: '2.0.0' } as ServiceUpdate
  expect([updatesNeedPolling(status), flags.check]).toEqual([poll, check])
  expect([canApply(row, flags), canRollback(row, flags)]).toEqual([act, act])
  expect(canApply({ ...row, target: '' }, flags)).toBe(false)
})

test('products are listed in their order, and those outside it last or not at all', () => {
  const ids: ProductId[] = ['updater-proxy', 'radarr', 'orvan-updater', 'orvan']
  const services = ids.map((service) => ({ service }) as ServiceUpdate)
  expect(byProductOrder(services).map(({ service }) => service)).toEqual([
    'orvan',
    'radarr',
    'updater-proxy',
    'orvan-updater',
  ])
  // `sonarr` has no service row and gets in by its stored mode alone. `orvan-updater` has both,
  // yet stays out because the product order does not list it.
  expect(updateProducts({ ...statusOf({}), services, settings })).toEqual(['orvan', 'radarr', 'sonarr'])
})

test('the settings come back from their form, with the usual drain limit and without one that is no good', () => {
  const form = settingsToForm(settings)
  expect(formToSettings(form)).toEqual({ ...settings, drain_minutes: 30 })
  // A limit of 4 is below the minimum, so the key must be absent. `toStrictEqual` would also
  // reject `drain_minutes: undefined`, which `toEqual` lets pass.
  expect(formToSettings({ ...form, drain: '4' })).toStrictEqual(settings)
  // `0030` fails on its four digits although its value is in range; `241` has an allowed length
  // and fails on its value.
  const drains = [' 30 ', '030', '5', '240', '241', '0030', '4.5', '-5', '']
  expect(drains.map((drain) => parseDrain({ drain }) ?? null)).toEqual([30, 30, 5, 240, null, null, null, null, null])
})

test.each([
  ['22:00', '02:00', undefined],
  ['07:00', '07:00', 'same'],
  ['7:00', '09:00', 'format'],
  ['07:00', '24:00', 'format'],
])('the window %s to %s', (start, end, error) => {
  expect(windowError({ start, end })).toBe(error)
})
