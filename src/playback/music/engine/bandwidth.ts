import { local } from '../../../core/app/storage.ts'

const KEY = 'orvan.bandwidth.music'
const LIFE_MS = 24 * 3_600_000
/** Smaller or faster downloads say more about latency than about the line. */
const MIN_BYTES = 150_000
const MIN_MS = 150

const network = (): string => (navigator as { connection?: { type?: string } }).connection?.type ?? ''

/** What the line carried lately, in bits per second; nothing on another kind of network. */
export function musicBandwidth(): number | undefined {
  try {
    const { bps, at, net } = JSON.parse(local.get(KEY) ?? '{}')
    return bps > 0 && Date.now() - at <= LIFE_MS && net === network() ? bps : undefined
  } catch {
    return
  }
}

export const storeMusicBandwidth = (bps: number): void =>
  local.set(KEY, JSON.stringify({ bps: Math.round(bps), at: Date.now(), net: network() }))

export function sampleMusicBandwidth(bytes: number, ms: number): void {
  if (bytes < MIN_BYTES || ms < MIN_MS) return
  const sample = (bytes * 8000) / ms
  storeMusicBandwidth((sample + (musicBandwidth() ?? sample)) / 2)
}
