/*
 * Joins the copies and the groups into the admin routes for versions. Input for settings and rules
 * is checked here before it reaches either of them, since they store what they are given. The
 * overview merges the answers of both into one body.
 */
import type { VersionsExchanges } from '#admin/versions/exchanges.ts'
import type { VersionRule, VersionsSettings } from '#admin/versions/records.ts'
import { absent, type Feature, refuse } from '../../handlers.ts'
import type { Household } from '../../household.ts'
import type { Library } from '../../library/library.ts'
import { createCopies } from './copies.ts'
import { createGroups } from './groups.ts'

/**
 * One time from 00:00 to 23:59; `24:00` doesn't match. The window needs two of these with a hyphen
 * between them.
 */
const TIME = '([01]\\d|2[0-3]):[0-5]\\d'

/**
 * The default of 0 only serves the check. The body is saved unchanged, so an absent budget stays
 * absent and means the automatic one, while a 0 that was sent stops the jobs.
 */
const isSound = ({ window, parallel, budget_bytes = 0, presets }: VersionsSettings) =>
  new RegExp(`^${TIME}-${TIME}$`).test(window) &&
  [1, 2, 3, 4].includes(parallel) &&
  Number.isSafeInteger(budget_bytes) &&
  budget_bytes >= 0 &&
  Array.isArray(presets) &&
  presets.every((preset) => ['lite', 'phone', 'tablet'].includes(preset))

/** Its pattern has to stay inside the library's folder. */
const isRule = ({ id, pattern = '', action, label = '', position }: VersionRule) =>
  /^[0-9a-f]{32}$/.test(id) &&
  /^[^/].{0,511}$/.test(pattern) &&
  !pattern.split('/').includes('..') &&
  ['versions_of_main', 'ignore'].includes(action) &&
  label.length <= 120 &&
  Number.isInteger(position)

/**
 * `streams` is a function because a deletion has to see what is playing at that moment.
 */
export function versionsFeature(
  household: Household,
  library: Library,
  streams: () => { item_id: string }[],
): Feature<VersionsExchanges> {
  const groups = createGroups(household, library)
  const copies = createCopies(household, library)
  // Finished copies thus reach the library as the clock moves, even if nobody reads the overview.
  household.onAdvance(copies.settle)

  return {
    handlers: {
      '/admin/versions': { get: () => ({ ...copies.overview(), ...groups.overview() }) },
      '/admin/versions/scan': { post: () => void groups.scan() },
      '/admin/versions/settings': {
        put({ body }) {
          if (!isSound(body)) throw refuse(400, 'invalid_request')
          copies.save(body)
        },
      },
      '/admin/versions/rules': {
        put({ body }) {
          const known = library.libraries.some(({ id }) => id === body.library_id)
          if (!known || !isRule(body)) throw refuse(400, 'invalid_request')
          groups.putRule(body)
        },
      },
      '/admin/versions/rules/{rule_id}': { delete: ({ path }) => void groups.deleteRule(path.rule_id) },
      '/admin/versions/decision': { put: ({ body }) => void groups.decide(body) },
      '/admin/versions/jobs/{job_id}': {
        delete({ path }) {
          const job = copies.find(path.job_id)
          // Any stream of the title blocks the deletion, whichever version it plays. A job that
          // isn't done has no copy to be in use.
          const inUse = job.state === 'done' && streams().some(({ item_id }) => item_id === job.item_id)
          if (inUse) throw refuse(409, 'conflict')
          copies.remove(job)
        },
      },
      '/admin/versions/prepare': {
        post({ body }) {
          // Of a series or a season, what would be watched first.
          const [first] = library.leavesOf(library.find(body.item_id) ?? absent())
          copies.prepare(first ?? absent())
        },
      },
    },
  }
}
