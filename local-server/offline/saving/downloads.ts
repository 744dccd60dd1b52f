/*
 * Keeps the orders for files to be saved, each with its files, their tokens and its dates, in one
 * list. States are not stored but worked out from those dates and marks whenever they are asked
 * for, so they change as the household's clock moves. The switch for the whole feature is not kept
 * here either: it is an entry in the household's settings.
 */
import { extensionFor, safeFileName } from '#offline/file-names.ts'
import type { FileDownload, FileDownloadEntry, FileDownloadEvent, FileKind } from '#offline/files/records.ts'
import { randomCrockfordId, randomToken } from '../../accounts/secrets.ts'
import type { AccountState } from '../../accounts/state.ts'
import { type Household, iso } from '../../household.ts'
import type { Entry } from '../../library/titles/entries.ts'
import { isMusic, type Preset } from '../presets.ts'

const LIFE_MS = 7 * 86_400_000

export interface OneFile {
  entry: Entry
  /** What its address ends with. */
  token: string
  served_at?: number
  error?: string
}

export interface Download {
  id: string
  account: AccountState
  title: Entry
  kind: FileKind
  preset: Preset
  files: OneFile[]
  created_at: number
  ready_at: number
  expires_at: number
  events: FileDownloadEvent[]
  /** Its owner no longer sees it; the audit does. */
  removed?: boolean
}

/**
 * The optional fields let a caller bring dates, files or events of its own; add spreads them last,
 * so they win over its defaults.
 */
type Order = Pick<Download, 'account' | 'title' | 'kind' | 'preset'> & Partial<Download>

export function fileName(entry: Entry): string {
  const { name, year, series_name, season_number = 0, episode_number = 0, track_number = 0 } = entry.item
  const padded = (number: number) => `${number}`.padStart(2, '0')
  if (isMusic(entry)) return `${safeFileName(`${padded(track_number)} - ${name}`)}.${extensionFor('audio/mpeg')}`
  // Season 1, episode 4 gives S01E04, and a number above 99 keeps all its digits. A film has no
  // series name and falls through to its name and year.
  const episode = series_name && `${series_name} - S${padded(season_number)}E${padded(episode_number)} - ${name}`
  return `${safeFileName(episode || (year ? `${name} (${year})` : name))}.${extensionFor('video/mp4')}`
}

export type Downloads = ReturnType<typeof createDownloads>

export function createDownloads({ now, settings }: Household) {
  /** The newest first. */
  const all: Download[] = []

  function add(order: Order, leaves: Entry[]): Download {
    // Taken out first, so that the dates derived from it follow an order that is dated back.
    const { created_at = now() } = order
    const download = {
      id: randomCrockfordId(),
      created_at,
      ready_at: created_at,
      expires_at: created_at + LIFE_MS,
      events: [],
      files: leaves.map((entry) => ({ entry, token: randomToken() })),
      ...order,
    }
    all.push(download)
    all.sort((a, b) => b.created_at - a.created_at)
    return download
  }

  function stateOf({ files, ready_at, expires_at }: Download): FileDownload['state'] {
    // The order of the checks decides: files that were all served stay done after expiry, and an
    // expired download no longer counts as failed.
    if (files.every(({ served_at }) => served_at)) return 'done'
    if (now() >= expires_at) return 'expired'
    if (files.some(({ error }) => error)) return 'failed'
    return now() < ready_at ? 'preparing' : 'ready'
  }

  function entryOf({ ready_at, expires_at }: Download, file: OneFile, position: number): FileDownloadEntry {
    const { entry, token, served_at, error } = file
    // An error outranks the dates. Expiry does not show in this state; it only takes the url away.
    const state = error ? 'failed' : now() < ready_at ? 'preparing' : 'ready'
    return {
      name: fileName(entry),
      position,
      state,
      error,
      ...(state === 'ready' && now() < expires_at && { url: `/m/file/${token}` }),
      ...(served_at && { served_to_end_at: iso(served_at) }),
    }
  }

  const view = (download: Download): FileDownload => ({
    id: download.id,
    item_id: download.title.item.id,
    kind: download.kind,
    ...(download.kind !== 'original' && { preset: download.preset.id }),
    state: stateOf(download),
    entries: download.files.map((file, position) => entryOf(download, file, position)),
    created_at: iso(download.created_at),
  })

  /** The server's switch is the feature that `/meta` names. */
  const isEnabled = () => settings.features.includes('download_file')

  function setEnabled(enabled: boolean): void {
    // Filtering first keeps the name from being listed twice when the feature is switched on
    // again.
    const others = settings.features.filter((feature) => feature !== 'download_file')
    settings.features = enabled ? [...others, 'download_file'] : others
  }

  return { all, add, stateOf, view, isEnabled, setEnabled }
}
