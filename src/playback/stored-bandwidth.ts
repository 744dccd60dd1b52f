import { local } from '#core/plain/storage.ts'

const VALID_MS = 24 * 3_600_000

/** Wi-Fi, cellular and so on; most browsers do not tell. */
const network = (): string => (navigator as { connection?: { type?: string } }).connection?.type ?? ''

/** What the line carried within the last day, in bits per second; nothing on another kind of network. */
export function storedBandwidth(key: string): number | undefined {
  try {
    const { bps, at, net } = JSON.parse(local.get(key) ?? '{}')
    const known = typeof bps === 'number' && bps > 0 && typeof at === 'number'
    const here = (typeof net === 'string' ? net : '') === network()
    if (known && here && Date.now() - at <= VALID_MS) return bps
  } catch {
    // Not written by this application.
  }
  return
}

export const storeBandwidth = (key: string, bps: number): void =>
  local.set(key, JSON.stringify({ bps: Math.round(bps), at: Date.now(), net: network() }))
