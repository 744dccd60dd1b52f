/*
 * Checks the playback API that stands between the player and the server: it plays a stored copy
 * where there is one, streams otherwise, and keeps reports that the server did not hear. `setUp`
 * gives the fake server, the store and the copy one common log, so an expectation on it shows who
 * was told, in which order, and that nobody else was. The tests change `viewer`, `found` and
 * `downloads` in place after the API is made, which therefore has to read them at the time of a
 * call.
 */
import { afterEach, expect, test, vi } from 'vitest'
import { networkError } from '#core/api/errors.ts'
import { deferred } from '#core/testing/deferred.ts'
import type { DownloadRecord, LocalPlayback, WatchOperation } from '#offline/records.ts'
import { downloadRecord } from '#offline/testing.ts'
import type { PlaybackApi } from '../engine/plan.ts'
import { aPlan, refused } from '../engine/testing.ts'
import { localPlanApi } from './local-plans.ts'

/**
 * Names no codec and no container; a stored copy is planned as `direct` all the same.
 */
const device = { video_codecs: [], audio_codecs: [], containers: [] }
const at = '2026-01-01T00:00:00Z'

afterEach(() => void vi.useRealTimers())

/** A device with or without a copy of the film, and a server that may not hear. */
function setUp(download?: Partial<DownloadRecord>, failure?: Error) {
  const log: unknown[] = []
  const viewer = { known: 'profile' as const, profile: 'ann', isDoubted: false }
  // Logs before it throws, so an attempt that failed still shows up in the log.
  const server = (name: string) => async () => {
    log.push(`server ${name}`)
    if (failure) throw failure
  }
  const remote: PlaybackApi = {
    // Starts succeed even when a failure is given; that applies to `progress` and `remember`
    // alone.
    start: async () => aPlan({ session_id: 'streamed' }),
    progress: server('progress'),
    stop: async (_item, body) => void log.push(body),
    remember: server('remember'),
  }
  // Without a download there is no copy, and the film is streamed. Of the subtitles, index 3 alone
  // has an address.
  const copy: LocalPlayback | undefined = download && {
    download: downloadRecord({ itemId: 'film', ...download }),
    url: 'shell://film',
    subtitleUrls: new Map([[3, 'blob:text']]),
    release: () => void log.push('release'),
  }
  // A holder, so that a test can put another promise in after the API was made.
  const found = { copy: Promise.resolve(copy) }
  const downloads = {
    local: () => found.copy,
    played: (_item: string, position: number) => void log.push(`played ${position}`),
    waiting: 0,
    sync: async () => {},
    stores: true,
    async queue(operation: WatchOperation, profileId: string) {
      log.push({ ...operation, profileId })
      // Read at each call, so a test can turn the store into one that keeps nothing.
      return this.stores
    },
  }
  const api = localPlanApi(remote, async () => downloads, viewer)
  return { api, log, viewer, found, copy, downloads, remote }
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
  // `owns` is handed to `map` without its object, so it has to work without `this`.
  expect(['shell://film', 'blob:text', 'blob:other'].map(api.owns)).toEqual([true, true, false])

  await api.progress('film', report(plan.session_id))
  await api.remember?.('film', { subtitles: [] })
  await api.stop('film', { session_id: plan.session_id })
  const kept = { kind: 'progress', itemId: 'film', sessionId: plan.session_id, positionS: 50, at }
  // The place is noted on the device before the report is queued. Neither `remember` nor `stop`
  // reached the server for this session, or the log would hold their entries, and the copy is
  // released last.
  expect(log).toEqual(['played 50', expect.objectContaining(kept), 'release'])
  expect([api.local, api.owns('shell://film')]).toEqual([false, false])
})

test('a copy that plays goes on while it is asked where the film stands', async () => {
  const { api, log, found, copy } = setUp({ positionS: 40 })
  const { session_id } = await api.start('film', { device })
  const release = () => void log.push('release the second')
  // The second look finds the film at 90 under another address. The running session and its
  // address stay, the start is taken from the newer record, and the copy that is not needed is
  // given back at once.
  found.copy = Promise.resolve(
    copy && { ...copy, url: 'blob:2', download: { ...copy.download, positionS: 90 }, release },
  )
  expect(await api.start('film', { device })).toMatchObject({ session_id, url: 'shell://film', start_s: 90 })
  expect(log).toEqual(['release the second'])
})

test('a watched copy starts over and without subtitles, unless a place and some of these are asked for', async () => {
  const subtitles = [3, 4].map((index) => ({ index, codec: '', format: 'vtt', forced: false, default: true, text: '' }))
  const { api } = setUp({ positionS: 95, watched: true, subtitles })
  // A watched film ignores its stored 95 and begins at 0, with nothing to resume.
  expect(await api.start('film', { device })).toMatchObject({ start_s: 0, resume_from: undefined })
  // Both tracks are marked as default, yet the one asked for, index 4, is the one selected. That
  // gives 7, then false for index 3 and true for index 4.
  const { start_s, subtitle_tracks } = await api.start('film', { device, start_s: 7, subtitle_indexes: [4] })
  expect([start_s, ...subtitle_tracks.map(({ selected }) => selected)]).toEqual([7, false, true])
})

test.each([
  ['it cannot be reached', networkError()],
  ['a proxy answers for it', refused(502, 'unexpected_response')],
  ['it is being updated', refused(503, 'updating')],
])('what the server did not hear as %s is kept, but never what was watched privately', async (_, failure) => {
  const { api, log, downloads } = setUp(undefined, failure)
  await api.start('film', { device })
  expect(await api.progress('film', report('streamed'))).toBe('kept')
  // The private report is still tried on the server, but after the failure it is dropped and
  // answered with false. The log shows two attempts and one queued entry.
  expect(await api.progress('film', report('streamed', { private: true }))).toBe(false)
  expect(log).toEqual(['server progress', expect.objectContaining({ sessionId: 'streamed' }), 'server progress'])
  downloads.stores = false
  // False here too: a report counts as kept when the store has really taken it.
  expect(await api.progress('film', report('streamed'))).toBe(false)

  const stored = setUp({})
  const { session_id } = await stored.api.start('film', { device })
  // For a stored copy the private place is noted on this device, while nothing is queued for the
  // server.
  expect(await stored.api.progress('film', report(session_id, { private: true }))).not.toBe(false)
  expect(stored.log).toEqual(['played 50'])
})

test('a refusal is not kept: the server would say it again', async () => {
  const { api, log } = setUp(undefined, refused(403, 'forbidden'))
  // The error has to reach the caller, and no queued entry may follow the attempt in the log.
  await expect(api.progress('film', report('streamed'))).rejects.toThrow('forbidden')
  expect(log).toEqual(['server progress'])
})

test('what was watched is told in the name of who watched it', async () => {
  const { api, log, viewer } = setUp(undefined, networkError())
  const lost = api.progress('film', report('streamed'))
  // The profile changes while the report is still on its way. It must be queued for `ann`, who was
  // watching when it was made, and not for whoever is chosen when it fails.
  viewer.profile = 'kid'
  await lost
  expect(log).toEqual(['server progress', expect.objectContaining({ profileId: 'ann' })])

  // Another tab may have chosen another profile: the server would take the report for theirs.
  log.length = 0
  viewer.isDoubted = true
  await api.progress('film', report('streamed'))
  await api.stop('film', { session_id: 'streamed', position_s: 50, at })
  // The doubted report skips the server and goes straight to the queue. The session is still
  // stopped there, but the body has lost its position and time, which would otherwise count for
  // the wrong profile.
  expect(log).toEqual([expect.objectContaining({ profileId: 'kid' }), { session_id: 'streamed' }])
})

test('a film does not wait for a store that stays silent, and gives back a copy that comes late', async () => {
  vi.useFakeTimers()
  const { api, log, found, copy } = setUp({})
  const late = deferred<LocalPlayback | undefined>()
  found.copy = late.promise
  const plan = api.start('film', { device })
  // After these five seconds the stored copy is given up and the server's plan is used.
  await vi.advanceTimersByTimeAsync(5000)
  expect(await plan).toMatchObject({ session_id: 'streamed' })
  late.resolve(copy)
  await vi.advanceTimersByTimeAsync(0)
  // Nobody plays the late copy any more, so it has to be released or it would stay held.
  expect(log).toEqual(['release'])
})

test('the server hears of what it has missed before it is asked where to go on, unless it stays silent', async () => {
  vi.useFakeTimers()
  const { api, downloads, remote } = setUp()
  const told = deferred()
  const sync = vi.spyOn(downloads, 'sync').mockReturnValue(told.promise)
  const start = vi.spyOn(remote, 'start')
  // Does not wait for the start itself, which may hang on the sync; it answers with the calls so
  // far, syncs first and starts second.
  const open = async (more = {}) => {
    void api.start('film', { device, ...more })
    await vi.advanceTimersByTimeAsync(0)
    return [sync.mock.calls.length, start.mock.calls.length]
  }
  expect(await open()).toEqual([0, 1])
  downloads.waiting = 1
  // Somebody has said where.
  expect(await open({ start_s: 0 })).toEqual([0, 2])
  // One report is waiting and no place was given: the sync has begun, and the start is held back
  // until `told` resolves.
  expect(await open()).toEqual([1, 2])
  told.resolve()
  await vi.advanceTimersByTimeAsync(0)
  expect(start).toHaveBeenCalledTimes(3)

  // A sync that does not settle may delay the film by five seconds, but not keep it from starting.
  sync.mockReturnValue(new Promise(() => {}))
  expect(await open()).toEqual([2, 3])
  await vi.advanceTimersByTimeAsync(5000)
  expect(start).toHaveBeenCalledTimes(4)
})
