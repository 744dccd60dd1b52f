/*
 * Judges the server's load, failed jobs and free space against adjustable rules and keeps the
 * firing alerts and their history. No timer runs: reading the alerts or saving the rules calls
 * apply, which compares fresh verdicts with the firing list. An alert that starts or ends there is
 * moved and the administrators are notified.
 */
import type { Alert, AlertRules } from '#admin/alerts/records.ts'
import { GIB } from '#admin/amounts.ts'
import type { AlertsExchanges } from '#admin/exchanges.ts'
import { randomId } from '../accounts/secrets.ts'
import type { Feature } from '../handlers.ts'
import { type Household, iso } from '../household.ts'
import { insistOn, outOfRange } from './fields.ts'
import type { Jobs } from './jobs.ts'
import { HOUR, MINUTE, readingOf } from './load.ts'
import type { Storage } from './storage.ts'

const defaults: AlertRules = {
  cpu_pct: 90,
  gpu_pct: 95,
  sustained_minutes: 10,
  clear_margin_pct: 5,
  free_space_pct: 10,
  free_space_bytes: 10 * GIB,
  failed_jobs: 10,
}

const ranges: Record<keyof AlertRules, [min: number, max: number]> = {
  cpu_pct: [0, 100],
  gpu_pct: [0, 100],
  sustained_minutes: [1, 1440],
  clear_margin_pct: [0, 50],
  free_space_pct: [0, 100],
  free_space_bytes: [0, 1e6 * GIB],
  failed_jobs: [0, 1e6],
}

/**
 * Each sample lasted one hour: with 7 hours given, it began 8 hours ago and was resolved 7 hours
 * ago.
 */
const sampleHistory = (now: number): Alert[] =>
  [
    { kind: 'cpu_saturated', value: 31.46, threshold: 90, hours: 7 },
    { kind: 'jobs_failing', value: 4, threshold: 10, hours: 80 },
  ].map(({ hours, ...alert }) => ({
    ...alert,
    id: randomId(),
    state: 'resolved',
    started_at: iso(now - (hours + 1) * HOUR),
    resolved_at: iso(now - hours * HOUR),
  }))

/** What one rule reads now. Between firing and clearing an alert stays as it is. */
interface Verdict extends Pick<Alert, 'kind' | 'subject' | 'value' | 'threshold'> {
  /**
   * Both can be false at once, which leaves an alert, or its absence, as it was.
   */
  fires: boolean
  clears: boolean
}

/** The rules are applied whenever somebody looks, or changes them. */
export function alertsFeature({ now, notify }: Household, storage: Storage, jobs: Jobs) {
  const inForce = { rules: defaults, defaults, saved: false }
  const history = sampleHistory(now())

  // With a threshold of 90 and a margin of 5, the alert fires once the lowest reading of the
  // window reaches 90 and clears once the highest is below 85. A threshold of 0 switches the rule
  // off and clears what was firing.
  function load(kind: string, metric: 'cpu_pct' | 'gpu_busy_pct', threshold: number): Verdict {
    const { sustained_minutes, clear_margin_pct } = inForce.rules
    // Readings are looked up by time, one a minute counting back from now, so a changed rule is
    // judged on the whole window at once.
    const readings = Array.from({ length: sustained_minutes }, (_, i) => readingOf(metric, now() - i * MINUTE))
    return {
      kind,
      threshold,
      value: readingOf(metric, now()),
      fires: threshold > 0 && Math.min(...readings) >= threshold,
      clears: threshold === 0 || Math.max(...readings) < threshold - clear_margin_pct,
    }
  }

  function verdicts(): Verdict[] {
    const { cpu_pct, gpu_pct, free_space_pct, free_space_bytes, failed_jobs } = inForce.rules
    // These rules have no margin: what does not fire clears.
    const when = (fires: boolean) => ({ fires, clears: !fires })
    const failed = jobs.queue().failed_24h
    return [
      load('cpu_saturated', 'cpu_pct', cpu_pct),
      load('gpu_saturated', 'gpu_busy_pct', gpu_pct),
      {
        kind: 'jobs_failing',
        value: failed,
        threshold: failed_jobs,
        ...when(failed_jobs > 0 && failed >= failed_jobs),
      },
      ...storage.locations().map(({ name, free_bytes, total_bytes }) => {
        const value = (free_bytes / total_bytes) * 100
        // Either limit is enough. With the defaults, 6 GiB free of 40 is 15 percent, yet low
        // because it is under 10 GiB.
        const low = value < free_space_pct || free_bytes < free_space_bytes
        return { kind: 'free_space', subject: name, value, threshold: free_space_pct, ...when(low) }
      }),
    ]
  }

  const fire = ({ fires, clears, ...reading }: Verdict, at: number): Alert => ({
    ...reading,
    id: randomId(),
    state: 'firing',
    started_at: iso(at),
  })

  // Whatever is already over its limit at the start is shown as firing for two hours, and nobody
  // is notified of it.
  let firing = verdicts().flatMap((verdict) => (verdict.fires ? fire(verdict, now() - 2 * HOUR) : []))

  function apply(): void {
    for (const verdict of verdicts()) {
      const { kind, subject, value, threshold } = verdict
      // The subject is needed because every storage location has a free space alert of its own.
      const alert = firing.find((each) => each.kind === kind && each.subject === subject)
      if (alert ? !verdict.clears : !verdict.fires) continue
      firing = alert ? firing.filter((each) => each !== alert) : [fire(verdict, now()), ...firing]
      // The history keeps the threshold the alert fired at, but the value that ended it.
      if (alert) history.unshift({ ...alert, value, state: 'resolved', resolved_at: iso(now()) })
      notify('admins', alert ? 'alert.resolved' : 'alert.firing', { alert_kind: kind, subject, value, threshold })
    }
  }

  return {
    handlers: {
      '/admin/alerts': {
        get() {
          apply()
          return { firing, history }
        },
      },
      '/admin/alerts/rules': {
        get: () => inForce,
        put({ body }) {
          const fields = Object.keys(ranges) as (keyof AlertRules)[]
          // Checked before anything is assigned, so that refused rules never come into force.
          insistOn(Object.fromEntries(fields.map((field) => [`/${field}`, outOfRange(body[field], ...ranges[field])])))
          Object.assign(inForce, { rules: body, saved: true })
          apply()
          return inForce
        },
      },
    },
  } satisfies Feature<AlertsExchanges>
}
