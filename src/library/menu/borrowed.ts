import type { Component } from 'svelte'
import type { ItemKind } from '#core/api/records.ts'
import type { OfflineRule } from '#offline/records.ts'
import type { HandoffChoice } from '#playback/records.ts'
import type { SeasonEpisodes } from '../seasons.ts'

interface Closing {
  onclose: () => void
}

type Load<Props> = () => Promise<{ default: Component<Props & Closing> }>

/** Sheets that other features bring to the menu. An entry that needs one is offered once it is here. */
export const borrowed: {
  device?: Load<{ chosen: HandoffChoice }>
  /** Keeps a title on this device; for a series the rule by which episodes come and go. */
  download?: Load<{
    card: { id: string; name: string; kind: ItemKind; imageRef?: string | undefined; runtimeS?: number | undefined }
    bare: true
  }>
  rule?: Load<{
    seriesId: string
    name: string
    rule?: OfflineRule | undefined
    nextEpisodeId?: string | undefined
    seasons?: readonly SeasonEpisodes[]
  }>
  /** With the season of an episode, which can be had whole. */
  downloadFile?: Load<{ id: string; name: string; season: string | undefined }>
} = {
  device: () => import('#playback/devices/HandoffSheet.svelte'),
}
