/*
 * Gives each metric of the history its label and its way of writing a value. The formatters and
 * translations are asked for at each call and not kept, so a text follows what they answer at that
 * time.
 */
import { translate } from '#core/i18n/i18n.svelte.ts'
import { formatters } from '#core/ui/formatters.ts'
import { mbitPerSecond } from './load.ts'
import type { HistoryMetric } from './records.ts'

export const whole = (value: number): string => formatters().number(value, { maximumFractionDigits: 0 })

/**
 * Takes bytes per second: 1,250,000 becomes 10 before the unit.
 */
export const rate = (bytes: number): string => `${whole(mbitPerSecond(bytes))} ${translate('admin.unit.mbit')}`

interface Scale {
  format(value: number): string
  /** The upper edge of its chart, where that is fixed. */
  top?: number
}

/**
 * Fixed at 100, so a quiet hour isn't stretched to the full height. The scales without `top` leave
 * the edge open.
 */
const percentage: Scale = { format: (value) => `${whole(value)} %`, top: 100 }

/** In the order of the chips. */
export const metricLabelKeys: Record<HistoryMetric, string> = {
  cpu_pct: 'admin.metric.cpu_pct',
  ram_used_bytes: 'admin.metric.ram_used_bytes',
  gpu_busy_pct: 'admin.metric.gpu_busy_pct',
  net_rx_bytes_per_s: 'admin.metric.net_rx_bytes_per_s',
  net_tx_bytes_per_s: 'admin.metric.net_tx_bytes_per_s',
  streams: 'admin.metric.streams',
  transcodes: 'admin.metric.transcodes',
}

export const metricScales: Record<HistoryMetric, Scale> = {
  cpu_pct: percentage,
  ram_used_bytes: { format: (bytes) => formatters().size(bytes) },
  gpu_busy_pct: percentage,
  net_rx_bytes_per_s: { format: rate },
  net_tx_bytes_per_s: { format: rate },
  streams: { format: whole },
  transcodes: { format: whole },
}
