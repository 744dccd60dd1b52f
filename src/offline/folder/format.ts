/*
 * An exported folder is an ordinary media tree (Films/, Series/, Music/) that any player opens, and a hidden
 * `.orvan` with a marker and one record per item, from which another device makes downloads again.
 */

export const SCHEMA = 1
export const FORMAT = 'orvan-export'
export const MARKER_PATH = '.orvan/export.json'
export const ITEMS_PATH = '.orvan/items'
export const MARKERS_NAME = 'markers.json'

/** In bytes; a folder comes from outside, and these files are read whole. */
export const LIMITS = { marker: 65_536, record: 262_144, markers: 65_536, sidecar: 16_777_216, poster: 2_097_152 }

export interface ExportMarker {
  schema: number
  format: string
  created_at: string
  updated_at: string
  app: string
}

export interface FileRef {
  path: string
  size: number
  sha256: string
}

export interface ExportSubtitle {
  index: number
  forced: boolean
  default: boolean
  format: 'vtt' | 'ass'
  codec?: string
  /** The path of the copy for other players. */
  srt: string
  /** The name of the text itself in the item's folder; size and digest are its. */
  sidecar: string
  size: number
  sha256: string
  language?: string
  title?: string
}

export type ExportKind = 'film' | 'episode' | 'track'

export interface ExportRecord {
  schema: number
  server: { id: string; name: string }
  item_id: string
  kind: ExportKind
  title: string
  file: FileRef & { content_type: string; preset: string; duration_s: number }
  subtitles: ExportSubtitle[]
  exported_at: string
  year?: number
  rating?: string
  series?: { title: string; season: number; episode: number; episode_title?: string; id?: string }
  album?: { title: string; id?: string; artist?: string; disc?: number; track?: number }
  /** Its path is a name in the item's folder. */
  markers?: FileRef
  poster?: FileRef & { content_type?: string }
  position_s?: number
  watched?: boolean
}

export const isExportable = (kind: unknown): ExportKind | undefined =>
  kind === 'film' || kind === 'episode' || kind === 'track' ? kind : undefined

/** Escapes the dot too, so that the first dot of an item's name always parts its two ids. */
export const encodeNamePart = (text: string): string =>
  encodeURIComponent(text).replace(/[.!*'()]/g, (character) => `%${character.charCodeAt(0).toString(16).toUpperCase()}`)

export const itemFileName = (serverId: string, itemId: string): string =>
  `${encodeNamePart(serverId)}.${encodeNamePart(itemId)}`

export function parseItemName(name: string): { serverId: string; itemId: string } | undefined {
  const dot = name.indexOf('.')
  if (dot < 1 || dot === name.length - 1) return
  try {
    return { serverId: decodeURIComponent(name.slice(0, dot)), itemId: decodeURIComponent(name.slice(dot + 1)) }
  } catch {
    return
  }
}
