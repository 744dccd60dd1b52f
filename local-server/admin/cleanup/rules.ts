/*
 * Holds the clean-up rules and turns their matches into scheduled deletions. A rule deletes
 * nothing itself: when its period is over, settle runs its view and announces each free match for
 * a day after the grace period. Rules live in a map by id, and a second map remembers when a rule
 * was made or first edited, for those that have never run.
 */
import { randomUUID } from 'node:crypto'
import type { CleanupRule, CleanupRuleBody } from '#admin/cleanup/records.ts'
import { clampDays, cleanupParamDefaults, cleanupViews, ownParam } from '#admin/cleanup/views.ts'
import { absent, invalid } from '../../handlers.ts'
import { type Household, iso } from '../../household.ts'
import { DAY } from '../../library/titles/entries.ts'
import type { Schedule } from './schedule.ts'
import type { Views } from './views.ts'

/**
 * The keys are also the list of schedules that a body may name.
 */
const periods = { daily: DAY, weekly: 7 * DAY }

export const SEASONS_RULE = 'finished-seasons'

function checked(body: CleanupRuleBody): CleanupRuleBody {
  const { name, view, schedule, grace_days, enabled } = body
  // Length is measured after trimming and in whole code points, and a line break inside the name
  // fails the pattern.
  if (typeof name !== 'string' || !/^.{1,80}$/u.test(name.trim())) throw invalid({ '/name': 'invalid' })
  if (!cleanupViews.some(({ id }) => id === view)) throw invalid({ '/view': 'invalid' })
  if (!Object.hasOwn(periods, schedule)) throw invalid({ '/schedule': 'invalid' })
  if (grace_days !== clampDays(grace_days)) throw invalid({ '/grace_days': 'invalid' })
  // Defaults come first so that the body wins where it gives a value.
  const param = ownParam(view, { ...cleanupParamDefaults, ...body })
  return { name: name.trim(), view, schedule, grace_days, enabled: enabled === true, ...param }
}

export function createRules({ now }: Household, matching: Views, schedule: Schedule) {
  // The first rule last ran two days ago, so with a weekly period it is due five days from now.
  const seeds: CleanupRule[] = [
    {
      id: SEASONS_RULE,
      name: 'Seasons we are through with',
      view: 'seasons_finished',
      schedule: 'weekly',
      grace_days: 30,
      enabled: true,
      last_run_at: iso(now() - 2 * DAY),
    },
    {
      id: 'gathering-dust',
      name: 'Gathering dust',
      view: 'not_watched',
      months: 36,
      schedule: 'daily',
      grace_days: 14,
      enabled: false,
    },
  ]
  const rules = new Map(seeds.map((rule) => [rule.id, rule]))
  /** A rule first runs one period after it was made. */
  const made = new Map<string, number>()

  function run(rule: CleanupRule): void {
    // Counts from now and not from the day it was due, so missed periods are not made up: a daily
    // rule after a jump of ten days runs once.
    rule.last_run_at = iso(now())
    for (const { candidate, target } of matching(rule.view, { ...cleanupParamDefaults, ...rule })) {
      // Announcing again would move the day. A weekly rule with 30 days of grace would push its
      // own orders back at each run, and they would never come due.
      if (candidate.protected || schedule.entryOf(candidate.item_id)) continue
      schedule.announce(target, now() + rule.grace_days * DAY, rule.id)
    }
  }

  return {
    list: () => [...rules.values()],

    create(body: CleanupRuleBody): CleanupRule {
      const rule = { ...checked(body), id: randomUUID() }
      rules.set(rule.id, rule)
      made.set(rule.id, now())
      return rule
    },

    update(id: string, body: CleanupRuleBody): CleanupRule {
      const { last_run_at } = rules.get(id) ?? absent()
      // The last run is carried over, so an edit does not restart the period of a rule that has
      // run before.
      const rule = { ...checked(body), id, ...(last_run_at && { last_run_at }) }
      rules.set(id, rule)
      if (!made.has(id)) made.set(id, now())
      return rule
    },

    remove: (id: string) => void (rules.delete(id) || absent()),

    settle(): void {
      for (const rule of rules.values()) {
        // Without a last run or a known start the period begins now, so such a rule cannot be due
        // in this pass.
        const since = rule.last_run_at ? Date.parse(rule.last_run_at) : (made.get(rule.id) ?? now())
        if (rule.enabled && now() >= since + periods[rule.schedule]) run(rule)
      }
    },
  }
}
