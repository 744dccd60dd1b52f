import { hasNoAnswer } from '#core/api/errors.ts'
import type { Viewer } from '#core/app/viewer.svelte.ts'
import { withDeadline } from '#core/plain/deadline.ts'
import { randomId } from '#core/plain/random-id.ts'
import type { DownloadRecord, LocalPlayback, WatchOperation } from '#offline/records.ts'
import type { PlaybackApi } from '../engine/plan.ts'
import type { PlanSubtitleTrack, PlaybackPlan, PlaybackProgress, PlaybackStartRequest } from '../records.ts'

const YEAR_S = 31_536_000
/** A database can be silent for ever. */
const STORE_MS = 5000
const SYNC_MS = 5000

/** What playing needs of the downloads on this device. */
export interface Downloads {
  local(itemId: string): Promise<LocalPlayback | undefined>
  played(itemId: string, positionS: number, durationS: number): void
  /** How much the server is still to hear of. */
  readonly waiting: number
  /** Tells it now; settles also when it does not hear. */
  sync(): Promise<void>
  /** Answers whether it is kept until the server can hear it. */
  queue(operation: WatchOperation, profileId: string): Promise<boolean>
}

export interface LocalPlanApi extends PlaybackApi {
  /** A stored copy plays. */
  readonly local: boolean
  /** Whether an address is one of that copy's, and not a path of the server. */
  owns(address: string): boolean
}

const subtitleTracks = ({ download, subtitleUrls }: LocalPlayback, chosen: number[] = []): PlanSubtitleTrack[] =>
  download.subtitles.map(({ text, ...track }) => ({
    ...track,
    kind: 'text',
    delivery: 'sidecar',
    selected: chosen.includes(track.index),
    url: subtitleUrls.get(track.index) ?? '',
  }))

const resumePoint = ({ watched, positionS = 0 }: DownloadRecord) => (watched ? 0 : positionS)

function planOf(
  session_id: string,
  copy: LocalPlayback,
  { start_s, subtitle_indexes }: PlaybackStartRequest,
): PlaybackPlan {
  const { download, url } = copy
  return {
    item_id: download.itemId,
    session_id,
    mode: 'direct',
    reason: { message_key: 'player.reason.downloaded' },
    causes: [],
    url,
    duration_s: download.durationS || undefined,
    start_s: start_s ?? resumePoint(download),
    resume_from: resumePoint(download) || undefined,
    expires_at: new Date(Date.now() + YEAR_S * 1000).toISOString(),
    expires_in_s: YEAR_S,
    markers: download.markers,
    audio_tracks: [],
    subtitle_tracks: subtitleTracks(copy, subtitle_indexes),
  }
}

/** Plays what is stored on the device from there, and everything else as the server plans it. */
export function localPlanApi(
  remote: PlaybackApi,
  downloads: () => Promise<Downloads>,
  viewer: Pick<Viewer, 'known' | 'profile' | 'isDoubted'>,
): LocalPlanApi {
  let used: { copy: LocalPlayback; session: string } | undefined

  const release = () => {
    used?.copy.release()
    used = undefined
  }

  /** A copy that is found too late is given back. */
  async function findCopy(itemId: string): Promise<LocalPlayback | undefined> {
    const found = downloads().then((manager) => manager.local(itemId))
    try {
      return await withDeadline(() => found, STORE_MS)
    } catch {
      found.then((copy) => copy?.release()).catch(() => {})
      return
    }
  }

  /** Where it was watched to while the server did not hear is newer than where the server would start it. */
  async function tellWaiting(): Promise<void> {
    const manager = await downloads()
    if (manager.waiting > 0) await withDeadline(() => manager.sync(), SYNC_MS)
  }

  /** The server hears of it later. It could not be told that this was private, so then it does not hear at all. */
  async function keep(itemId: string, report: PlaybackProgress, profile: string): Promise<boolean> {
    const { session_id: sessionId, position_s: positionS, duration_s, at } = report
    if (report.private) return false
    const manager = await downloads()
    return manager.queue(
      { kind: 'progress', itemId, sessionId, positionS, durationS: duration_s || undefined, at },
      profile,
    )
  }

  /** Another tab may have chosen another profile, and the server would take a report for theirs. */
  const isMistakable = () => viewer.known === 'profile' && viewer.isDoubted

  return {
    async start(itemId, request) {
      const copy = await findCopy(itemId)
      if (copy && used && request.start_s === undefined) {
        // Only asked where the film stands, the copy that plays may go on.
        copy.release()
        return planOf(used.session, { ...used.copy, download: copy.download }, request)
      }
      release()
      if (!copy) {
        if (request.start_s === undefined) await tellWaiting().catch(() => {})
        return remote.start(itemId, request)
      }
      used = { copy, session: `local-${randomId()}` }
      return planOf(used.session, copy, request)
    },
    async progress(itemId, body, keepalive) {
      const { profile } = viewer
      if (used?.session === body.session_id) {
        const manager = await downloads()
        manager.played(itemId, body.position_s, body.duration_s)
        // The copy says where the film stands, whether the server hears of it or not.
        await keep(itemId, body, profile)
        return
      }
      try {
        if (!isMistakable()) return await remote.progress(itemId, body, keepalive)
      } catch (error) {
        if (!hasNoAnswer(error)) throw error
      }
      return (await keep(itemId, body, profile)) && 'kept'
    },
    async stop(itemId, body, keepalive) {
      if (used?.session === body.session_id) release()
      else if (!body.session_id.startsWith('local-')) {
        const { session_id } = body
        return remote.stop(itemId, isMistakable() ? { session_id } : body, keepalive)
      }
      return
    },
    async remember(itemId, tracks) {
      if (!used) await remote.remember?.(itemId, tracks)
    },
    get local() {
      return used !== undefined
    },
    owns: (address) =>
      used !== undefined && (address === used.copy.url || [...used.copy.subtitleUrls.values()].includes(address)),
  }
}
