import { expect, test } from 'vitest'
import { networkError } from '#core/api/errors.ts'
import type { DownloadRecord, LocalPlayback } from '#offline/records.ts'
import { downloadRecord } from '#offline/testing.ts'
import type { PlaybackApi } from '../engine/plan.ts'
import { aPlan } from '../engine/testing.ts'
import { localPlanApi } from './local-plans.ts'

const device = { video_codecs: [], audio_codecs: [], containers: [] }
const at = '2026-01-01T00:00:00Z'

/** A device with or without a copy of the film, and a server that may be out of reach. */
function setUp(download?: Partial<DownloadRecord>, reachable = true) {
  const log: unknown[] = []
  const server = (name: string) => async () => {
    log.push(`server ${name}`)
    if (!reachable) throw networkError()
  }
  const remote: PlaybackApi = {
    start: async () => aPlan({ session_id: 'streamed' }),
    progress: server('progress'),
    stop: server('stop'),
    remember: server('remember'),
  }
  const copy: LocalPlayback | undefined = download && {
    download: downloadRecord({ itemId: 'film', ...download }),
    url: 'shell://film',
    subtitleUrls: new Map([[3, 'blob:text']]),
    release: () => void log.push('release'),
  }
  const api = localPlanApi(remote, async () => ({
    local: async () => copy,
    played: (_item, position) => void log.push(`played ${position}`),
    queue: (operation) => void log.push(operation),
  }))
  return { api, log }
}

const report = (session_id: string, more = {}) => ({
  session_id,
  position_s: 50,
  duration_s: 0,
  paused: false,
  at,
  ...more,
})

test('a stored copy plays from where it was left, and only its own addresses leave the server', async () => {
  const subtitles = [{ index: 3, codec: 'ass', format: 'ass', forced: false, default: false, text: '…' }]
  const { api, log } = setUp({ positionS: 40, durationS: 100, subtitles })
  const plan = await api.start('film', { device })
  expect(plan).toMatchObject({ mode: 'direct', url: 'shell://film', start_s: 40, resume_from: 40 })
  expect(plan.subtitle_tracks).toMatchObject([{ delivery: 'sidecar', url: 'blob:text', selected: false }])
  expect(plan.subtitle_tracks[0]).not.toHaveProperty('text')
  expect(['shell://film', 'blob:text', 'blob:other'].map(api.owns)).toEqual([true, true, false])

  await api.progress('film', report(plan.session_id))
  await api.remember?.('film', { subtitles: [] })
  await api.stop('film', { session_id: plan.session_id })
  const kept = { kind: 'progress', itemId: 'film', sessionId: plan.session_id, positionS: 50, at }
  expect(log).toEqual(['played 50', expect.objectContaining(kept), 'release'])
  expect([api.local, api.owns('shell://film')]).toEqual([false, false])
})

test('a watched copy starts over and without subtitles, unless a place and some of these are asked for', async () => {
  const subtitles = [3, 4].map((index) => ({ index, codec: '', format: 'vtt', forced: false, default: true, text: '' }))
  const { api } = setUp({ positionS: 95, watched: true, subtitles })
  expect(await api.start('film', { device })).toMatchObject({ start_s: 0, resume_from: undefined })
  const { start_s, subtitle_tracks } = await api.start('film', { device, start_s: 7, subtitle_indexes: [4] })
  expect([start_s, ...subtitle_tracks.map(({ selected }) => selected)]).toEqual([7, false, true])
})

test('what the server did not hear is kept for later, but never what was watched privately', async () => {
  const { api, log } = setUp(undefined, false)
  await api.start('film', { device })
  expect(await api.progress('film', report('streamed'))).toBe(false)
  expect(await api.progress('film', report('streamed', { private: true }))).toBe(false)
  expect(log).toEqual(['server progress', expect.objectContaining({ sessionId: 'streamed' }), 'server progress'])

  const stored = setUp({})
  const { session_id } = await stored.api.start('film', { device })
  await stored.api.progress('film', report(session_id, { private: true }))
  expect(stored.log).toEqual(['played 50'])
})
