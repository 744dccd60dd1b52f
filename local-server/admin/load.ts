import type { HistoryMetric } from '#admin/resources/records.ts'
import { randomOf } from '../library/random.ts'

export const MINUTE = 60_000
export const HOUR = 60 * MINUTE
export const RAM_TOTAL_BYTES = 16e9

/** Each metric at the quietest and at the busiest moment. */
const spans: Record<HistoryMetric, [quiet: number, busy: number]> = {
  cpu_pct: [8, 72],
  ram_used_bytes: [4.2e9, 9.6e9],
  gpu_busy_pct: [3, 66],
  net_rx_bytes_per_s: [0.3e6, 14e6],
  net_tx_bytes_per_s: [0.5e6, 11e6],
  streams: [0, 6],
  transcodes: [0, 3],
}

export const isMetric = (name: string): name is HistoryMetric => Object.hasOwn(spans, name)

/** A metric at a moment: busy in the evening, more so on some days, and never quite still. */
export function readingOf(metric: HistoryMetric, at: number): number {
  const evening = (1 + Math.cos((at / HOUR - 20) * (Math.PI / 12))) / 2
  const day = randomOf(`day ${Math.floor(at / (24 * HOUR))}`).between(0.45, 1)
  const share = (0.25 + 0.6 * evening) * day + randomOf(`${metric} ${Math.floor(at / 5000)}`).between(0, 0.15)
  const [quiet, busy] = spans[metric]
  return Math.round(quiet + share * (busy - quiet))
}
