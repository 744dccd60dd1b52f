import type { ApiErrorBody } from '#core/api/errors.ts'
import type { NowPlayingInfo } from '#core/hub/messages.ts'
import { withDeadline } from '#core/plain/deadline.ts'
import type { Handoff } from '#playback/messages.ts'
import type { PlaybackPlan } from '#playback/records.ts'
import type { StartResult } from '../host.ts'
import { callServer, tryCall } from '../server/calls.ts'
import { liteCaps } from './caps.ts'

/** A film that was only paused does not wait long for the server. */
const PLACE_MS = 2000

export type StartRecord = Pick<Handoff, 'item_id' | 'position_s' | 'paused' | 'audio_index' | 'sub_indexes' | 'private'>

/** What is heard and shown, so that another device can go on with it. */
export type PlayedTracks = Pick<NowPlayingInfo, 'audio_index' | 'sub_indexes'>

/** The server's side of one playback. */
export interface Session {
  plan: PlaybackPlan
  tracks: PlayedTracks
  /** Answers whether the server took it. */
  report(position_s: number, paused: boolean): Promise<boolean>
  /** Where the server has the title now, 0 when it is watched; absent when it does not say so soon. */
  place(): Promise<number | undefined>
  /** Without a position, the server keeps the one it has. */
  close(position_s?: number): Promise<void>
}

function refusalOf(body: unknown): NonNullable<StartResult> {
  const { code } = (body ?? {}) as Partial<ApiErrorBody>
  if (code === 'updating') return code
  return String(code).startsWith('server_busy') ? 'busy' : 'failed'
}

/** A plan does not say which of two subtitles is the main one; whoever asked for them did. */
function tracksOf({ audio_tracks, subtitle_tracks }: PlaybackPlan, asked: number[] | undefined): PlayedTracks {
  const shown = subtitle_tracks.filter(({ selected }) => selected).map(({ index }) => index)
  return {
    audio_index: audio_tracks.find(({ selected }) => selected)?.index,
    sub_indexes: asked ? asked.filter((index) => shown.includes(index)) : shown,
  }
}

export async function openSession(root: string, record: StartRecord): Promise<Session | NonNullable<StartResult>> {
  const path = { item_id: record.item_id }
  const subtitle_indexes = Array.isArray(record.sub_indexes) ? record.sub_indexes.slice(0, 2) : undefined
  const answer = await tryCall(root, 'POST /playback/{item_id}/start', {
    path,
    body: {
      device: liteCaps,
      lite: true,
      audio_index: record.audio_index,
      subtitle_indexes,
      start_s: record.position_s,
    },
  })
  const plan = await answer?.json().catch(() => undefined)
  if (!answer?.ok || !plan) return refusalOf(plan)

  const { session_id, duration_s = 0 } = plan
  const hidden = record.private === true || undefined
  return {
    plan,
    tracks: tracksOf(plan, subtitle_indexes),
    async report(position_s, paused) {
      const body = { session_id, position_s, duration_s, paused, private: hidden }
      return (await tryCall(root, 'PUT /playback/{item_id}/progress', { path, body }))?.ok === true
    },
    async place() {
      const item = await withDeadline(
        async () => (await callServer(root, 'GET /items/{item_id}', { path })).json(),
        PLACE_MS,
      ).catch(() => undefined)
      return item && (item.watch?.watched ? 0 : (item.watch?.position_s ?? 0))
    },
    async close(position_s) {
      await tryCall(root, 'POST /playback/{item_id}/stop', { path, body: { session_id, position_s } })
    },
  }
}
