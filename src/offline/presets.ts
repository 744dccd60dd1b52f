import { PRESET_KBPS } from '#core/platform/storage/rates.ts'
import type { OfflinePresets, PresetOffer } from './records.ts'

const KNOWN = [...Object.keys(PRESET_KBPS), 'original', 'audio_original']

/** In the `browse` namespace. */
export const presetLabelKey = (preset: string): string => `offline.preset.${KNOWN.includes(preset) ? preset : 'custom'}`

export const offeredPresets = (offer: OfflinePresets | undefined): PresetOffer[] =>
  offer?.presets.filter(({ offered }) => offered) ?? []

/** The wanted preset, else the server's proposal, else the first; only ever one that is offered. */
export function choosePreset(offer: OfflinePresets | undefined, wanted?: string): string | undefined {
  const ids = offeredPresets(offer).map(({ preset }) => preset.id)
  return [wanted, offer?.default_preset].find((id) => id && ids.includes(id)) ?? ids[0]
}
