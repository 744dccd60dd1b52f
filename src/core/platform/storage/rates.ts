/** For estimates; a file that is kept as it is has no bit rate of ours. */
export const PRESET_KBPS: Readonly<Record<string, number>> = {
  data_saver: 1628,
  phone: 4160,
  tablet: 8192,
  compact_hd: 4160,
  tv_4k: 20_640,
  av1: 2628,
  audio_high: 256,
  audio_standard: 160,
  audio_standard_opus: 128,
  audio_saver: 64,
}

export function bytesPerSecond(preset: string): number | undefined {
  const kbps = PRESET_KBPS[preset]
  return typeof kbps === 'number' ? (kbps * 1000) / 8 : undefined
}

export function estimateBytes(preset: string, seconds: number): number | undefined {
  const rate = bytesPerSecond(preset)
  return rate && Math.round(rate * seconds)
}
