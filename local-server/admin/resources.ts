/*
 * Answers the console on load, history, heaviest use and recent errors. Metrics come from
 * `readingOf`, which needs just a metric and a moment, so history is computed on request and
 * nothing is recorded. Sessions, jobs, accounts and titles are read from their owners at each
 * request. The state that changes here is the GPU status and the proxy warning, both set through
 * `control`.
 */
import type { ResourcesExchanges } from '#admin/exchanges.ts'
import type { ProxyWarning, RecentError } from '#admin/health/records.ts'
import type { ActiveStream, GpuStatus, TopRow } from '#admin/resources/records.ts'
import type { Feature } from '../handlers.ts'
import { type Household, iso } from '../household.ts'
import type { Library } from '../library/library.ts'
import { randomOf } from '../library/random.ts'
import { DAY } from '../library/titles/entries.ts'
import type { PlaySession } from '../playback/sessions.ts'
import type { Jobs } from './jobs.ts'
import { HOUR, isMetric, MINUTE, RAM_TOTAL_BYTES, readingOf } from './load.ts'

const HISTORY_STEP = 6 * HOUR

/**
 * Turns each age into a timestamp and derives the message key from the code, as in
 * `error.server_busy`.
 */
const sampleErrors = (now: number): RecentError[] =>
  [
    {
      ago: 12 * MINUTE,
      code: 'integration.unreachable',
      source: 'lidarr',
      count: 14,
      params: { service: 'Lidarr' },
    },
    { ago: 3 * HOUR, code: 'server_busy', source: 'playback', count: 2 },
    { ago: 9 * HOUR, code: 'backup.interrupted', source: 'backup', count: 1 },
    // No catalogue has its text.
    { ago: 20 * HOUR, code: 'artwork_worker_stalled', source: 'artwork', count: 1 },
  ].map(({ ago, ...error }) => ({ ...error, at: iso(now - ago), message_key: `error.${error.code}` }))

const sampleWarning: ProxyWarning = {
  peers: [
    { peer: '172.18.0.4', requests: 1289, forwarded: '203.0.113.24' },
    { peer: '10.0.0.2', requests: 41, sends: 'X-Real-IP' },
    { peer: '10.0.0.3', requests: 1, sends: 'none' },
  ],
}

/** The load of the server, now and over time, and what went wrong lately. */
export function resourcesFeature(
  { now, accounts }: Household,
  library: Library,
  jobs: Jobs,
  playing: () => PlaySession[],
) {
  // Dated once, at creation, so the errors grow older as the clock moves instead of staying 12
  // minutes old.
  const recent_errors = sampleErrors(now())
  let gpu_status: GpuStatus = 'ok'
  let proxyWarns = false

  // An item that the library does not find is titled by its id. Each plan other than `direct`
  // counts as a transcode and is given a quarter of the server's CPU reading: 60 becomes 15.
  function streamOf({ id, item_id, device, plan }: PlaySession): ActiveStream {
    const converted = plan.mode !== 'direct'
    return {
      session_id: id,
      title: library.find(item_id)?.item.name ?? item_id,
      ...(device.profile && { profile_name: device.profile.name }),
      device_name: device.name,
      mode: converted ? 'transcode' : 'direct_play',
      ...(converted && { cpu_pct: readingOf('cpu_pct', now()) / 4 }),
    }
  }

  /** Always there, so that the console has a conversion to show. */
  const sampleStream = (): ActiveStream => ({
    session_id: 'sample',
    title: library.listTitles().find(({ hdr }) => hdr)?.item.name ?? '',
    profile_name: 'Olga',
    device_name: 'Living room TV',
    mode: 'transcode',
    source: { width: 3840, height: 1600, codec: 'hevc', hdr: 'hdr10' },
    delivered: { width: 1920, height: 800, codec: 'h264', hdr: 'none', hardware: true },
    gpu_pct: readingOf('gpu_busy_pct', now()) * 0.8,
    cpu_pct: readingOf('cpu_pct', now()) / 5,
  })

  // Draws up to three names with made-up durations and sorts them by streaming time. The ids are
  // handed out before the sort, so they tell the order of drawing, not the rank.
  function heaviest(day: string, names: string[]): TopRow[] {
    // The day and the first name form the key, so the lists of one day are drawn under different
    // keys as long as their first names differ.
    const random = randomOf(`${day} ${names[0]}`)
    return random
      .some(names, 3)
      .map((name, i) => ({
        id: String(i),
        name,
        stream_s: random.whole(1800, 16_000),
        transcode_s: random.whole(0, 1800),
      }))
      .sort((a, b) => b.stream_s - a.stream_s)
  }

  return {
    control: {
      setGpuStatus({ status }: { status: GpuStatus }) {
        // Anything but `ok` also empties the `gpu` list in the current reading.
        gpu_status = status
      },
      setProxyWarning(on: boolean) {
        proxyWarns = on
      },
    },
    handlers: {
      '/admin/health': {
        get: () => ({ queue: jobs.queue(), recent_errors, ...(proxyWarns && { proxy_warning: sampleWarning }) }),
      },
      '/admin/resources/now': {
        get: () => ({
          cpu_pct: readingOf('cpu_pct', now()),
          gpu_status,
          gpu: gpu_status === 'ok' ? [{ busy_pct: readingOf('gpu_busy_pct', now()) }] : [],
          ram_used_bytes: readingOf('ram_used_bytes', now()),
          ram_total_bytes: RAM_TOTAL_BYTES,
          net_rx_bytes_per_s: readingOf('net_rx_bytes_per_s', now()),
          net_tx_bytes_per_s: readingOf('net_tx_bytes_per_s', now()),
          streams: [...playing().map(streamOf), sampleStream()],
          jobs: jobs.running(),
          downloads: { active: 2, rx_bytes_per_s: readingOf('net_rx_bytes_per_s', now()) * 0.9 },
        }),
      },
      '/admin/resources/history': {
        get({ query }) {
          const end = now()
          // A missing or unreadable `from` counts as 1970 and is cut to the 30 days that are the
          // most anyone gets.
          const span = Math.min(30 * DAY, end - (Date.parse(query.text('from') ?? '') || 0))
          // Rounded to whole steps: 24 hours make 4 steps and 5 points, 7 hours make 1 step and 2
          // points, and 30 days make 121 points.
          const steps = Math.round(span / HISTORY_STEP)
          // Oldest first, with the last point exactly at `end`. The start may therefore differ
          // from `from` by up to half a step.
          const moments = Array.from({ length: steps + 1 }, (_, i) => end - (steps - i) * HISTORY_STEP)
          // Unknown names are dropped without an error; `readingOf` would fail on them, having no
          // span to take apart.
          const metrics = query.list('metric').filter(isMetric)
          return {
            series: metrics.map((metric) => ({
              metric,
              points: moments.map((at) => ({ value: readingOf(metric, at) })),
            })),
          }
        },
      },
      '/admin/resources/top': {
        get() {
          // Yesterday by the household's clock, cut down to the ten characters of the date.
          const day = iso(now() - DAY).slice(0, 10)
          const users = [...accounts.values()].map(({ display_name }) => display_name)
          const titles = library.listTitles().map(({ item }) => item.name)
          // The length of the name serves as an index, giving titles 19 and 17. The library
          // therefore needs at least 20 titles, or the text would end in `undefined`.
          const tasks = ['Offline preparation', 'Markers detection'].map((name) => `${name}: ${titles[name.length]}`)
          // Jobs are ranked by the drawn streaming time too, which is then moved to `transcode_s`,
          // so their order still holds.
          return {
            day,
            users: heaviest(day, users),
            titles: heaviest(day, titles),
            jobs: heaviest(day, tasks).map((row) => ({ ...row, stream_s: 0, transcode_s: row.stream_s })),
          }
        },
      },
    },
  } satisfies Feature<ResourcesExchanges>
}
