/*
 * Runs the real controller, opened through `openDownloads`, against a simulated Android shell and
 * a table of prepared server answers. `device` builds both: `tell` plays the shell's transfer
 * events, and `starts`, `asked` and `reports` show what the controller did in return. Time is
 * faked, so a test steps through polls by the millisecond. Answers are looked up at each request,
 * which lets a test change them between two polls.
 */
import { beforeEach, describe, expect, onTestFinished, test, vi } from 'vitest'
import { MIB, openAndroid } from '#core/platform/native/testing.ts'
import type { DownloadRecord, OfflineJob } from '#offline/records.ts'
import type { ScreenHost } from '../../host.ts'
import { nativeText } from '../texts.ts'
import { openDownloads } from './open.ts'
import { rowOf, stageText } from './rows.ts'

const ROOT = 'https://media.example'
/**
 * Matches the profile `p`, the instance `s` and the item `film` of the prepared answers, so events
 * told under this key reach the film's record.
 */
const KEY = 'p/s/film'
const READY: OfflineJob = { state: 'ready', progress: 1, file_url: 'm/film', sha256: 'abc', spec: { preset: 'phone' } }

// Each job is laid over `READY`, so an empty one is ready. Shares are rounded down: 0.425 of the
// job and 426 of 1000 bytes both read 42%. The last two rows fix the precedence: a failed job
// outranks a paused record, but not a file that is already here.
test.for<[Partial<DownloadRecord>, Partial<OfflineJob>, string]>([
  [{}, { state: 'preparing', progress: 0.425 }, 'Preparing on the server: 42%'],
  [{}, { state: 'unheard-of' }, 'Waiting on the server'],
  [{}, {}, 'Waiting to download'],
  [{ state: 'paused', reason: 'wifi' }, {}, 'Waiting for Wi-Fi: 42%'],
  [{ state: 'paused', reason: 'user' }, {}, 'Paused: 42%'],
  [{ state: 'paused', reason: 'network' }, { state: 'failed' }, 'Failed'],
  [{ state: 'ready' }, { state: 'failed' }, 'On this device'],
])('a record %j with a job %j says "%s"', ([fields, job, said]) => {
  const record = { state: 'waiting', size: 1000, bytesDone: 426, ...fields } as DownloadRecord
  expect(stageText(nativeText('en'), rowOf(record, { ...READY, ...job }))).toBe(said)
})

/**
 * With 0 no time passes, but promise callbacks and timers that are due get their turn.
 */
const pass = (ms = 0) => vi.advanceTimersByTimeAsync(ms)

/** The test plays the shell's transfers. An answer is a body, a status, or a promise of either. */
async function device(given: Record<string, unknown> = {}) {
  const { host, platform, create } = await openAndroid((method) => method === 'start' || method === 'cancel')
  const answers: Record<string, unknown> = {
    'GET /meta': { instance_id: 's' },
    'GET /profiles': { items: [{ id: 'other' }, { id: 'p', selected: true }] },
    'GET /offline/downloads': { items: [{ item_id: 'film', job: READY }] },
    'GET /items/{item_id}': { name: 'Film', kind: 'movie' },
    ...given,
  }
  const asked: string[] = []
  const reports: unknown[] = []
  async function call(name: string, { body }: { body?: unknown } = {}) {
    asked.push(name)
    if (body) reports.push(body)
    // A request without a prepared answer gets 404. A promise in the table is awaited, which keeps
    // the request open until the test settles it.
    const answer = (await answers[name]) ?? 404
    const status = typeof answer === 'number' ? answer : 200
    return { status, ok: status === 200, json: async () => answer } as Response
  }
  return {
    answers,
    asked,
    reports,
    create,
    starts: () => host.callsOf('OrvanDownloads.start'),
    tell: (event: string, payload: object) => host.emit(`OrvanDownloads.${event}`, { key: KEY, ...payload }),
    async open() {
      const { downloads } = await openDownloads(platform, { root: ROOT, call: call as ScreenHost['call'] })
      // Each opened controller schedules its own polls, which would otherwise outlast the test.
      onTestFinished(() => downloads.close())
      await pass()
      return downloads
    },
  }
}

/** An answer that comes when the test says so. */
function late() {
  // The executor runs at once, so `give` is already the real resolver when `late` returns.
  let give: (answer: unknown) => void = () => {}
  const answer = new Promise((resolve) => {
    give = resolve
  })
  return { answer, give }
}

describe('the downloads', () => {
  beforeEach(() => {
    vi.useFakeTimers()
    // Vitest runs the function that `beforeEach` returns after each test.
    return () => void vi.useRealTimers()
  })

  test('fetch a listed film once, show its share, report both ends and then poll rarely', async () => {
    const { open, starts, tell, reports, answers, asked } = await device()
    const downloads = await open()
    expect(starts()).toMatchObject([{ key: KEY, url: `${ROOT}/m/film`, sha256: 'abc', wifiOnly: false }])
    // The share counts what is stored and not the 70 MiB told here: 64 of 640 MiB make 0.1, where
    // 70 would make about 0.109.
    tell('progress', { bytes: 70 * MIB, size: 640 * MIB })
    expect(downloads.rows).toMatchObject([{ stage: 'downloading', share: 0.1 }])

    // The next poll falls between the end of the transfer and the answer to its report.
    answers['PUT /offline/downloads/{item_id}'] = late().answer
    tell('finished', { outcome: 'ready', size: 9, sha256: 'abc' })
    await pass(3000)
    expect(starts()).toHaveLength(1)
    expect(reports).toEqual([
      { state: 'downloading', bytes_done: 0 },
      { state: 'ready', bytes_done: 9 },
    ])
    // The poll at 3000 ms found the only row ready and set the next one a minute later: 59,999 ms
    // stay silent, and one more brings the request.
    asked.length = 0
    await pass(59_999)
    expect(asked).toEqual([])
    await pass(1)
    expect(asked).toEqual(['GET /offline/downloads'])
  })

  // A lost network or a gone address must lead to a second start within three seconds, the time to
  // the next poll. After a pause by the user or a failed integrity check the first start stays the
  // only one.
  test.for([
    [{ outcome: 'paused', reason: 'network', bytes: 0 }, 2],
    [{ outcome: 'gone', status: 410 }, 2],
    [{ outcome: 'paused', reason: 'user', bytes: 0 }, 1],
    [{ outcome: 'integrity' }, 1],
  ] as const)('after the end %j a transfer has been started %i times', async ([end, times]) => {
    const { open, starts, tell } = await device()
    await open()
    tell('finished', end)
    await pass(3000)
    expect(starts()).toHaveLength(times)
  })

  // The film belongs to the series `show` here. A rule for another series does not bind it, while
  // a 500 leaves the rules unknown, which counts as Wi-Fi only.
  test.for([
    [{ items: [{ series_id: 'show', wifi_only: true }] }, true],
    [{ items: [{ series_id: 'another', wifi_only: true }] }, false],
    [500, true],
  ] as const)('with the rules %j an episode waits for Wi-Fi: %s', async ([rules, wifiOnly]) => {
    const { open, starts } = await device({
      'GET /items/{item_id}': { series_id: 'show' },
      'GET /offline/rules': rules,
    })
    await open()
    expect(starts()).toMatchObject([{ wifiOnly }])
  })

  test('drop what the server no longer lists, unless it is ready or the list did not come', async () => {
    // A 500 brings no list, so the first poll drops nothing. Three seconds later an empty list
    // does come, and only the ready record outlives it.
    const { open, create, answers } = await device({ 'GET /offline/downloads': 500 })
    await create({ itemId: 'unfinished', serverId: 's', createdAt: 2 })
    await create({ itemId: 'kept', serverId: 's', createdAt: 1, state: 'ready' })
    await create({ itemId: 'not-mine', serverId: 's', profileId: 'other' })
    const downloads = await open()
    const shown = () => downloads.rows.map(({ download }) => download.itemId)
    expect(shown()).toEqual(['kept', 'unfinished'])
    answers['GET /offline/downloads'] = { items: [] }
    await pass(3000)
    expect(shown()).toEqual(['kept'])
  })

  test.for([
    ['brings no deleted film back', { items: [{ item_id: 'film', job: READY }] }, 'remove', 0],
    ['deletes nothing that a newer one names', { items: [] }, 'poll', 1],
  ] as const)('a list that comes late %s', async ([, list, meanwhile, rows]) => {
    const { open, answers } = await device()
    const downloads = await open()
    const { answer, give } = late()
    const current = answers['GET /offline/downloads']
    // Only this poll waits for the late answer, because the table is restored right after it has
    // asked. It is number 2, after the one made on opening. The removal marks the film as listed
    // until 2, so the late list cannot bring it back; a further poll is number 3, which makes the
    // empty list of number 2 void.
    answers['GET /offline/downloads'] = answer
    const polled = downloads.poll()
    answers['GET /offline/downloads'] = current
    await downloads[meanwhile](KEY)
    give(list)
    await polled
    expect(downloads.rows).toHaveLength(rows)
  })

  test('tell a server that cannot name the profile from one on which none is selected', async () => {
    const { open, answers, asked } = await device({ 'GET /profiles': 503 })
    await expect(open()).rejects.toThrow('503')
    // A profile exists but none is selected: opening succeeds, and the server's list is never
    // asked for.
    answers['GET /profiles'] = { items: [{ id: 'p' }] }
    expect((await open()).signedIn).toBe(false)
    expect(asked).not.toContain('GET /offline/downloads')
  })
})
