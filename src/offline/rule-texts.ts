import { translate } from '#core/i18n/i18n.svelte.ts'
import { presetLabelKey } from './presets.ts'
import type { OfflineRule } from './records.ts'

/** How a rule is worded; the texts are in the `browse` namespace. */

export const presetLabel = (preset: string): string => translate(presetLabelKey(preset))

/** "the next 3 episodes" */
export const keepText = (keep: string): string =>
  keep === 'season' || keep === 'all'
    ? translate(`offline.rule.keep.${keep}`)
    : translate('offline.rule.keep.n', { n: Number(keep) })

export const ruleSummary = ({ preset, wifi_only, delete_watched }: OfflineRule): string =>
  [
    presetLabel(preset),
    translate(wifi_only ? 'offline.rule.wifi.only' : 'offline.rule.wifi.any'),
    translate(delete_watched ? 'offline.rule.clean.on' : 'offline.rule.clean.off'),
  ].join(', ')
