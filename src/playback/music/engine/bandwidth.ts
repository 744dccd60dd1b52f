import { storeBandwidth, storedBandwidth } from '../../stored-bandwidth.ts'

const KEY = 'orvan.bandwidth.music'
/** Smaller or faster downloads say more about latency than about the line. */
const MIN_BYTES = 150_000
const MIN_MS = 150

export const musicBandwidth = (): number | undefined => storedBandwidth(KEY)

export const storeMusicBandwidth = (bps: number): void => storeBandwidth(KEY, bps)

export function sampleMusicBandwidth(bytes: number, ms: number): void {
  if (bytes < MIN_BYTES || ms < MIN_MS) return
  const sample = (bytes * 8000) / ms
  storeMusicBandwidth((sample + (musicBandwidth() ?? sample)) / 2)
}
