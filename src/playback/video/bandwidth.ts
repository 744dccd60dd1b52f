import { local } from '../../core/app/storage.ts'

const KEY = 'orvan.bandwidth'
const VALID_MS = 86_400_000
/** One bad evening lowers what is remembered by no more than this. */
const KEPT_SHARE = 0.7

/** Wi-Fi, cellular and so on; most browsers do not tell. */
const network = (): string => (navigator as { connection?: { type?: string } }).connection?.type ?? ''

/** The throughput of the last evening on this kind of network, in bits per second. */
export function bandwidthHint(): number | undefined {
  try {
    const { bps, at, net } = JSON.parse(local.get(KEY) ?? '{}')
    const known = typeof bps === 'number' && bps > 0 && typeof at === 'number'
    const here = (typeof net === 'string' ? net : '') === network()
    if (known && here && Date.now() - at <= VALID_MS) return bps
  } catch {
    // Not written by this application.
  }
  return
}

export function rememberBandwidth(estimate: number | undefined): void {
  if (!estimate || !Number.isFinite(estimate)) return
  const bps = Math.round(Math.max(estimate, KEPT_SHARE * (bandwidthHint() ?? 0)))
  local.set(KEY, JSON.stringify({ bps, at: Date.now(), net: network() }))
}
