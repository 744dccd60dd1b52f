import type { Handoff } from '#playback/messages.ts'
import type { PlaybackPlan, PlaybackProgress, PlaybackStartRequest, PlaybackStop } from '#playback/records.ts'
import type { StartResult } from '../host.ts'
import { tryRequest } from '../server/requests.ts'
import { liteCaps } from './caps.ts'

export type StartRecord = Pick<Handoff, 'item_id' | 'position_s' | 'paused' | 'audio_index' | 'sub_indexes' | 'private'>

/** The server's side of one playback. */
export interface Session {
  plan: PlaybackPlan
  /** Answers whether the server took it. */
  report(position_s: number, paused: boolean): Promise<boolean>
  /** Without a position, the server keeps the one it has. */
  close(position_s?: number): Promise<void>
}

function refusalOf(code: unknown): NonNullable<StartResult> {
  if (code === 'updating') return code
  return String(code).startsWith('server_busy') ? 'busy' : 'failed'
}

export async function openSession(root: string, record: StartRecord): Promise<Session | NonNullable<StartResult>> {
  const send = (method: string, step: string, body: PlaybackStartRequest | PlaybackProgress | PlaybackStop) =>
    tryRequest(root, `/playback/${encodeURIComponent(record.item_id)}/${step}`, method, body)

  const answer = await send('POST', 'start', {
    device: liteCaps,
    lite: true,
    audio_index: record.audio_index,
    subtitle_indexes: Array.isArray(record.sub_indexes) ? record.sub_indexes.slice(0, 2) : undefined,
    start_s: record.position_s,
  })
  const body = await answer?.json().catch(() => undefined)
  if (!answer?.ok || !body) return refusalOf(body?.code)

  const plan: PlaybackPlan = body
  const { session_id, duration_s = 0 } = plan
  const hidden = record.private === true || undefined
  return {
    plan,
    report: async (position_s, paused) =>
      (await send('PUT', 'progress', { session_id, position_s, duration_s, paused, private: hidden }))?.ok === true,
    close: async (position_s) => void (await send('POST', 'stop', { session_id, position_s })),
  }
}
