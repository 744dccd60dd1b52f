import { storeBandwidth, storedBandwidth } from '../stored-bandwidth.ts'

const KEY = 'orvan.bandwidth'
/** One bad evening lowers what is remembered by no more than this. */
const KEPT_SHARE = 0.7

/** The throughput of the last evening on this kind of network, in bits per second. */
export const bandwidthHint = (): number | undefined => storedBandwidth(KEY)

export function rememberBandwidth(estimate: number | undefined): void {
  if (!estimate || !Number.isFinite(estimate)) return
  storeBandwidth(KEY, Math.max(estimate, KEPT_SHARE * (bandwidthHint() ?? 0)))
}
