/*
 * Drives the offline manager in a real browser, with real storage, locks and file handles, while
 * requests to the server are answered by a table in the page. Most tests begin with `setUp`, which
 * hands out the manager, the mutable `server` and `answers`, and `sent`, the log of requests. A
 * test changes what the server would say, then calls `wake`, `polled` or `sync` to let the manager
 * meet it, and judges by the manager's lists and by `sent`. Session, server, profiles and
 * connectivity are module state shared by all tests here, so the hooks set them before a test and
 * undo changes after it. Further managers made with `openPage` play the part of other tabs on the
 * same storage.
 */
import { afterEach, beforeEach, describe, expect, test, vi } from 'vitest'
import type { Device } from '#accounts/records.ts'
import { type ServerMeta, serverMeta } from '#core/app/meta.svelte.ts'
import { type Profile, profileState } from '#core/app/profiles.svelte.ts'
import { type Account, session } from '#core/app/session.svelte.ts'
import { pickedFolder } from '#core/platform/browser/folder.ts'
import { writeFile } from '#core/platform/browser/handles.ts'
import { browserPlatform } from '#core/platform/browser/platform.ts'
import { shellPlatform } from '#core/platform/native-platform.ts'
import { shellLink } from '#core/platform/native-shell.ts'
import { bytesOf } from '#core/platform/storage/bytes.ts'
import { downloadsTable, offlineMigrations, openOfflineDb, outboxTable } from '#core/platform/storage/database.ts'
import { unlessLocked } from '#core/platform/storage/locks.ts'
import { sha256Hex } from '#core/platform/storage/sha256.ts'
import { OfflineStore } from '#core/platform/storage/store.ts'
import { type Serving, serveFile, someBytes, wipeStorage } from '#core/platform/storage/testing.ts'
import { answerApi, refusal, type Sent } from '#core/testing/api.ts'
import { deferred } from '#core/testing/deferred.ts'
import { schemaTooNew } from '#core/updates/prompt.ts'
import { exportToFolder } from './export.ts'
import { Deletions } from './manager/deletions.ts'
import { Outbox } from './manager/outbox.ts'
import { Owner } from './manager/owner.svelte.ts'
import { OfflineManager } from './offline.svelte.ts'
import type { DownloadRecord, LocalPlayback, OfflineDownload, OfflineJob, OfflineSyncRequest } from './records.ts'
import { downloadRecord } from './testing.ts'

// Vitest moves these calls above the imports, so the manager gets the replaced modules although it
// is imported further up. `schemaTooNew` is looked at by the last test.
vi.mock('#core/updates/prompt.ts', () => ({ startUpdates: vi.fn(), schemaTooNew: vi.fn(), outdated: vi.fn() }))
// The real `warmFor` loads screens, players and translations as soon as there is a record, which
// would happen in nearly any test here.
vi.mock('./manager/warm.ts', () => ({ warmFor: vi.fn() }))
vi.mock('#core/platform/native-platform.ts', () => ({ shellPlatform: vi.fn() }))

/**
 * Its 500 bytes are the 500 in the expected reports, sizes and progress; `halfway` stops at byte
 * 200 of them.
 */
const FILM = someBytes(500)
const card = { id: 'f', name: 'Film', kind: 'film' } as const
const spec = { preset: 'phone' }
/**
 * The address is relative: `serverUrl` puts it below the server's base, and the `fetch` in `setUp`
 * knows it by its ending `/m/f`. The digest belongs to the file handed in, so replacing
 * `server.file` alone leaves the digest in the job as it was.
 */
const readyJob = (file = FILM): OfflineJob => ({
  state: 'ready',
  progress: 1,
  file_url: 'm/f',
  sha256: sha256Hex(file),
  spec,
})
/**
 * Concerns the series `tide` alone. The film `f` has no series, so `ruleFor` finds nothing for it
 * and its job is queued with `wifiOnly` false, even where this rule is loaded.
 */
const rule = {
  series_id: 'tide',
  series_name: 'Tide',
  keep: '3',
  preset: 'phone',
  wifi_only: true,
  delete_watched: true,
  blocked: false,
}

/**
 * Replaces the whole list by one selected entry. The profile chosen before is then not just
 * deselected but missing, which matters to `goneProfiles`; a test that needs two known profiles
 * sets the list by hand.
 */
const choose = (id: string) => profileState.set({ items: [{ id, selected: true } as Profile], max: 5 })
const managers: OfflineManager[] = []

// These values make up the keys in the tests: profile `a`, server `s` and item `f` give `a/s/f`.
// Without the sign-in `Owner.speaker` names nobody, and the manager would ask the server for
// nothing.
beforeEach(() => {
  vi.mocked(shellPlatform).mockResolvedValue(undefined)
  session.signedIn({ id: 'anna', session_id: 'one' } as Account)
  serverMeta.meta = { instance_id: 's' } as ServerMeta
  choose('a')
})

// The managers are closed before the storage is wiped, so that their work does not run into the
// emptied storage or the next test. The `online` event takes back an `offline` one that a test may
// have left behind, and `seenAs` has to go because kept rules are compared with it.
afterEach(async () => {
  vi.useRealTimers()
  for (const manager of managers.splice(0)) manager.close()
  dispatchEvent(new Event('online'))
  shellLink.seenAs = undefined
  await wipeStorage()
  localStorage.clear()
})

/** A page's manager, after its first poll. */
async function openPage(sent: Sent[]) {
  // Counted before the start, since the pages of one test share `sent`: the requests of an earlier
  // page must not pass for those of this one. What is waited for is the request for the list; a
  // test that needs the pass to be over calls `polled` as well.
  const polls = count(sent, 'GET /offline/downloads')
  const manager = new OfflineManager()
  managers.push(manager)
  await manager.start()
  await expect.poll(() => count(sent, 'GET /offline/downloads')).toBeGreaterThan(polls)
  return manager
}

/**
 * Compares the whole call, method, path and query, and keeps the order of sending, so `at(-1)` on
 * the result is the latest request. The type of the body is the caller's word and is not checked.
 */
const bodies = <T>(sent: Sent[], call: string) => sent.filter((each) => each.call === call).map(({ body }) => body as T)
/**
 * The browser answers for the whole origin, held and waiting locks alike. An empty list therefore
 * says that no manager of the test holds or awaits one, whichever page it belongs to.
 */
const lockNames = async () => {
  const { held = [], pending = [] } = await navigator.locks.query()
  return [...held, ...pending].map(({ name }) => name)
}
const count = (sent: Sent[], call: string) => bodies(sent, call).length

/** A server that prepares the film `f` at once; tests change `server` and `answers` as they go. */
async function setUp(more: Parameters<typeof answerApi>[0] = {}) {
  // The answers below read this object when a request comes, not when they are made, so a test can
  // change what the server has, serves or wants removed at any later moment.
  const server = { held: [] as OfflineDownload[], file: FILM, line: {} as Serving, removed: [] as string[], fetches: 0 }
  // Kept for addresses that are not the server's files: the tests read local copies through
  // `fetch(copy.url)`, and those must reach the browser itself.
  const real = fetch
  // No test answers a worker's requests; without one the page transfers by itself.
  vi.stubGlobal('Worker', undefined)
  vi.stubGlobal('fetch', async (url: string, init: RequestInit) => {
    if (String(url).endsWith('/m/sub')) return new Response('WEBVTT')
    if (!String(url).endsWith('/m/f')) return real(url, init)
    // Counted before the file is served, so a transfer that stands in its middle is already in the
    // number. A paused download thus shows 1, and one that this page has left alone shows 0.
    server.fetches++
    return serveFile(server.file, init, server.line)
  })
  // Functions are asked anew for each request, and `more` comes last so that a test can replace an
  // entry. The answer to a sync gives the operations back as its results: a pass that has sent
  // some is therefore followed by another, until one comes back without results.
  const answers: typeof more = {
    'GET /me': () => session.account,
    'GET /profiles': () => ({ items: profileState.items, max: 5 }),
    'GET /offline/downloads': () => ({ items: server.held }),
    'POST /offline/downloads'() {
      // The request's body is not looked at. Whichever preset was asked for, the list afterwards
      // holds the film `f` alone, with a ready job and the digest of `FILM`.
      server.held = [{ item_id: 'f', job: readyJob() }]
      return { items: server.held }
    },
    'DELETE /offline/downloads/f'() {
      server.held = []
    },
    'PUT /offline/downloads/f': undefined,
    'GET /items/f': { id: 'f', name: 'Film', kind: 'film', year: 1999, age_rating: 12 },
    'POST /offline/sync': ({ body }) => ({ results: (body as OfflineSyncRequest).ops, removed: server.removed }),
    'POST /playback/f/start': {
      session_id: 'plan',
      duration_s: 100,
      audio_tracks: [{}],
      markers: [],
      subtitle_tracks: [
        { index: 2, delivery: 'sidecar', url: '/m/sub', format: 'srt' },
        { index: 3, delivery: 'burned' },
      ],
    },
    ...more,
  }
  // The answers have to be in place before the page opens, because the manager asks for the list
  // as part of its start.
  const sent = answerApi(answers)
  const offline = await openPage(sent)
  const reaches = (fields: object, itemId = 'f') => expect.poll(() => offline.find(itemId)).toMatchObject(fields)
  return {
    offline,
    server,
    answers,
    sent,
    reaches,
    // `ready` alone would be too early: `Transfers` marks the record, reports it and then fetches
    // the extras. `hasAudio` is what `catchUp` takes as the sign of a whole copy, so waiting for
    // it means that the subtitles and the length are settled too.
    async downloaded() {
      await offline.download(card, 'phone')
      await reaches({ state: 'ready', hasAudio: true })
    },
    /** Leaves a transfer waiting in its middle. */
    async halfway() {
      const line = deferred()
      server.line = { stopAt: 200, until: line.promise }
      await offline.download(card, 'phone')
      await reaches({ state: 'downloading' })
      // The running response has already taken the old `line` and goes on waiting for its promise.
      // A request made from now on, such as one after a resume, is served without a stop.
      server.line = {}
      return line
    },
    /** Settles when a whole pass has run that began after this call. */
    async polled(manager = offline) {
      // Two rounds, because a pass that was under way when this was called can satisfy the first.
      // The second takes its count and `usage` after that, so it needs a request and a refresh of
      // its own. A changed `usage` serves as the sign of a refresh, which is the last thing `poll`
      // waits for.
      for (const _ of ['begins', 'has ended']) {
        const before = count(sent, 'GET /offline/downloads')
        const usage = manager.usage
        manager.wake()
        await expect.poll(() => count(sent, 'GET /offline/downloads') > before && manager.usage !== usage).toBe(true)
      }
    },
  }
}

describe('a download', () => {
  test('is fetched, described, reported, and plays with its subtitles', async () => {
    const { offline, downloaded, sent } = await setUp()
    await downloaded()
    expect(offline.ready).toMatchObject([{ key: 'a/s/f', title: 'Film', year: 1999, rating: '12+', durationS: 100 }])
    // Nothing in between: progress is reported when more than 10 seconds have gone by since the
    // run began or last reported, and these 500 bytes take far less. The first report comes from
    // the `started` event, when the record has 0 bytes.
    expect(bodies(sent, 'PUT /offline/downloads/f')).toEqual([
      { state: 'downloading', bytes_done: 0 },
      { state: 'ready', bytes_done: 500 },
    ])
    // To learn about the subtitles the page has to open a playback on the server. It has to be
    // ended under the same session, or the server would go on counting somebody as watching.
    expect(bodies(sent, 'POST /playback/f/stop')).toEqual([{ session_id: 'plan' }])

    const copy = await offline.local('f')
    expect(await bytesOf(await (await fetch(copy?.url ?? '')).blob())).toEqual(FILM)
    // Of the two tracks the plan names, 3 is burned into the picture and has no address of its
    // own; 2 is a sidecar and can be stored.
    expect([...(copy?.subtitleUrls.keys() ?? [])]).toEqual([2])
    expect(await (await fetch(copy?.subtitleUrls.get(2) ?? '')).text()).toBe('WEBVTT')
    copy?.release()
  })

  test('of an episode names the series once, also when a menu’s heading asked for it', async () => {
    const episode = { id: 'f', name: 'Ebb', kind: 'episode', series_name: 'Tide', season_number: 1, episode_number: 2 }
    const { offline, reaches } = await setUp({ 'GET /items/f': episode })
    // The heading handed in already names the series and the number. Title and subtitle have to
    // come from the server's description of the item instead, or the series would be shown twice.
    await offline.download({ id: 'f', name: 'Tide, 1×02 · Ebb', kind: 'episode' }, 'phone')
    await reaches({ title: 'Ebb', subtitle: 'Tide, S1·E2' })
  })

  test('that was paused stays so through every poll, until it is resumed', async () => {
    const { offline, halfway, polled, reaches, server } = await setUp()
    await halfway()
    expect(offline.busy()).toBe(true)
    await offline.pause('f')
    await polled()
    // One fetch is the one that `halfway` began. The poll finds the record paused by the user,
    // which `isAtRest` counts as a matter for the user, and so takes the job out of the queue
    // instead of starting it. `live` is empty because the end of a run clears its progress.
    expect([offline.find('f')?.reason, server.fetches, offline.live]).toEqual(['user', 1, {}])
    await offline.resume('f')
    await reaches({ state: 'ready' })
  })

  test('holds back an update from its first moment on', async () => {
    const { offline, server, downloaded } = await setUp()
    const busy: boolean[] = []
    // `server.line` is read once for each request for the file, so the getter notes whether the
    // manager is busy at the very moment the transfer starts. `void` makes it answer undefined,
    // which serves the file without a stop. One entry, true, also says that there was a single
    // fetch.
    Object.defineProperty(server, 'line', { get: () => void busy.push(offline.busy()) })
    await downloaded()
    expect(busy).toEqual([true])
  })

  test('that is resumed while it still stops goes on', async () => {
    const { offline, halfway, reaches } = await setUp()
    await halfway()
    const [asked, stopping] = [deferred(), deferred()]
    // Holds the stopping transfer between the request to abort and its end. The replacement is
    // good for one call, so the `abort` inside it reaches the browser's own method and does not
    // call itself.
    vi.spyOn(FileSystemWritableFileStream.prototype, 'abort').mockImplementationOnce(async function (
      this: WritableStream,
    ) {
      asked.resolve()
      await stopping.promise
      await this.abort()
    })
    // Waiting for it here would hang: `Transfers.pause` settles when the run has ended, and the
    // run is held back until `stopping` is resolved further down.
    const paused = offline.pause('f')
    await asked.promise
    const resumed = offline.resume('f')
    await offline.refresh()
    stopping.resolve()
    await Promise.all([paused, resumed])
    await reaches({ state: 'ready' })
  })

  test('that ends under another profile gets its subtitles when its own is back', async () => {
    const { offline, halfway, reaches, sent, server } = await setUp()
    const line = await halfway()
    // The list is emptied before the switch, since the other profile has no downloads on the
    // server, and put back for the return: `compare` lets only listed copies catch up.
    const { held } = server
    server.held = []
    choose('b')
    line.resolve()
    await expect.poll(() => offline.all).toMatchObject([{ state: 'ready', subtitles: [] }])
    await offline.refresh()
    server.held = held
    choose('a')
    offline.wake()
    await reaches({ subtitles: [{ index: 2 }] })
    // At the end of the transfer `speaksFor('a')` was false, so the ready report was left out and
    // `told` stayed unset. The pass after the return finds that and sends it then, which is why it
    // is the last report.
    expect(bodies(sent, 'PUT /offline/downloads/f').at(-1)).toEqual({ state: 'ready', bytes_done: 500 })
  })

  test('is reported again until the server has taken the word, and then no more', async () => {
    const { answers, downloaded, polled, sent } = await setUp({
      'PUT /offline/downloads/f': refusal(503, 'unavailable'),
    })
    await downloaded()
    answers['PUT /offline/downloads/f'] = undefined
    const reports = () => bodies(sent, 'PUT /offline/downloads/f').length
    const before = reports()
    await polled()
    // The pass finds a ready record without `told` and reports it once more. This time the report
    // is taken and `told` is stored, so the pass after it adds nothing: the count goes up by one
    // and stays there.
    await expect.poll(reports).toBe(before + 1)
    await polled()
    expect(reports()).toBe(before + 1)
  })

  test('that the server prepared anew is fetched with the new digest', async () => {
    const { offline, halfway, reaches, server } = await setUp()
    await halfway()
    await offline.pause('f')
    server.file = someBytes(400, 9)
    // The record still has the digest of the first file. `follow` sees that the job's differs,
    // discards the stored bytes and notes the new size of 400; joining the old beginning to the
    // new rest would give a file that is neither.
    server.held = [{ item_id: 'f', job: { ...readyJob(server.file), size_bytes: 400 } }]
    server.line = { headers: { ETag: 'none' } }
    await offline.resume('f')
    await reaches({ state: 'ready', size: 400, sha256: sha256Hex(server.file) })
  })

  test('that the server no longer lists is stopped and gone, unless it is ready', async () => {
    const { offline, halfway, server, downloaded, polled } = await setUp()
    const line = await halfway()
    server.held = []
    offline.wake()
    await expect.poll(() => offline.all).toEqual([])
    // Lets the transfer that was stopped come to its end after its record has gone. That late end
    // must not write the record back.
    line.resolve()
    await polled()
    expect(offline.all).toEqual([])

    await downloaded()
    // A ready record is not among the `unfinished` ones of `compare`, so its absence from the list
    // takes nothing away.
    server.held = []
    await polled()
    expect(offline.ready).toHaveLength(1)
  })

  test('stays when the list that lacks it was made for somebody else, who has just signed in', async () => {
    const { offline, halfway, server, answers } = await setUp()
    const line = await halfway()
    server.held = []
    answers['GET /me'] = { id: 'ben', session_id: 'two' }
    // The page still takes itself for anna's, while the session already belongs to ben and the
    // empty list is his. Before it removes anything the manager has to find out whose answer it
    // holds, and this shows in the account that changes.
    offline.wake()
    await expect.poll(() => session.account?.id).toBe('ben')
    line.resolve()
    await offline.refresh()
    expect(offline.all).toHaveLength(1)
  })

  test('that is newer than the list survives it, and one deleted since is not brought back by it', async () => {
    const { offline, answers, server, sent, reaches } = await setUp()
    async function withOldList(act: () => Promise<unknown>) {
      // The list is taken as it was before `act`, and its answer is held back until `act` is done.
      // The manager thus gets an answer that was true when it asked and is out of date when it
      // arrives.
      const [items, answer, before] = [server.held, deferred(), count(sent, 'GET /offline/downloads')]
      answers['GET /offline/downloads'] = () => answer.promise.then(() => ({ items }))
      offline.wake()
      await expect.poll(() => count(sent, 'GET /offline/downloads')).toBeGreaterThan(before)
      // A later poll gets no answer at all, so that a fresh list cannot cover up what the old one
      // does.
      answers['GET /offline/downloads'] = () => deferred().promise
      await act()
      const usage = offline.usage
      answer.resolve()
      await expect.poll(() => offline.usage).not.toBe(usage)
    }
    // The old list is empty here. The new record was created after `askedAt`, so `compare` keeps
    // it and does not drop it as unlisted.
    await withOldList(() => offline.download(card, 'phone'))
    await reaches({ state: 'waiting' })
    // Here the old list still names the film, and adopting it as something the server has added
    // would bring back what was just deleted.
    await withOldList(() => offline.remove('f').then(() => expect.poll(() => server.held).toEqual([])))
    expect(offline.all).toEqual([])
  })

  test('that another tab transfers is neither paused nor fetched here; one that a closed tab left goes on', async () => {
    const { offline, server, sent, polled } = await setUp()
    offline.close()
    server.held = [{ item_id: 'f', job: readyJob() }]
    const fields = { key: 'a/s/f', file: 'a/s/f', itemId: 'f', profileId: 'a', serverId: 's' }
    await downloadsTable(await openOfflineDb(indexedDB)).put(downloadRecord({ ...fields, state: 'downloading' }))
    // Holds the lock that a transferring tab would hold for this key. `pauseAbandoned` and
    // `follow` both look at the locks: the record stays `downloading`, and its job is not queued.
    // When the callback returns the lock is free, and the next pass takes the transfer over.
    const second = await unlessLocked('a/s/f', async () => {
      const manager = await openPage(sent)
      await polled(manager)
      expect([manager.find('f')?.state, server.fetches]).toEqual(['downloading', 0])
      return manager
    })
    second?.wake()
    await expect.poll(() => second?.find('f')?.state).toBe('ready')
  })

  test('that a rule asked for is adopted, and waits for Wi-Fi as long as the rule says so', async () => {
    const network = { type: 'cellular', onChange: () => () => {} } as const
    // Set before `setUp`, as the manager is started in there.
    vi.mocked(shellPlatform).mockResolvedValue({ ...browserPlatform(), network })
    const { offline, server, answers, reaches } = await setUp({
      'GET /offline/rules': { items: [rule] },
      'GET /items/e': {
        id: 'e',
        name: 'Ebb',
        kind: 'episode',
        series_id: 'tide',
        series_name: 'Tide',
        season_number: 1,
      },
    })
    server.held = [{ item_id: 'e', job: readyJob() }]
    offline.wake()
    // The queue holds the job back since the rule's `wifi_only` went with it, and `#waitForWifi`
    // writes that into the record. The item has no episode number, hence E0.
    await reaches({ state: 'paused', reason: 'wifi', subtitle: 'Tide, S1·E0' }, 'e')

    const anywhere = { ...rule, wifi_only: false }
    // Both answers change together: with the old list, the next load would bring `wifi_only` back.
    Object.assign(answers, {
      'PUT /offline/rules/tide': { rule: anywhere },
      'GET /offline/rules': { items: [anywhere] },
    })
    await offline.putRule('tide', anywhere)
    // A pause for Wi-Fi is not at rest in the sense of `isAtRest`, so `follow` goes on. The job in
    // the queue still carries the old `wifiOnly`, is removed for that, and is added again with the
    // new one.
    await reaches({ state: 'ready' }, 'e')
  })
})

describe('a download that stands still', () => {
  test('for lack of space is not started by a poll', async () => {
    const { offline, server, sent, polled } = await setUp()
    offline.close()
    server.held = [{ item_id: 'f', job: readyJob() }]
    const fields = { key: 'a/s/f', file: 'a/s/f', itemId: 'f', profileId: 'a', serverId: 's' }
    // Written straight into the table, as a full disk would have left it. Polls must leave this
    // reason alone, or each of them would run into the same lack of space.
    const full = downloadRecord({ ...fields, state: 'paused', reason: 'no_space' })
    await downloadsTable(await openOfflineDb(indexedDB)).put(full)
    const page = await openPage(sent)
    await polled(page)
    expect([page.find('f')?.reason, server.fetches]).toEqual(['no_space', 0])
  })

  test('since the server could not prepare it is prepared anew when it is resumed', async () => {
    const { offline, answers, server, reaches } = await setUp()
    const prepare = answers['POST /offline/downloads']
    answers['POST /offline/downloads'] = () => {
      server.held = [{ item_id: 'f', job: { state: 'failed', progress: 0, spec } }]
      return { items: server.held }
    }
    await offline.download(card, 'phone')
    await reaches({ state: 'failed', reason: 'gone' })
    // Resuming a failed download asks the server to prepare it again, so the answer with a ready
    // job has to be back before that.
    answers['POST /offline/downloads'] = prepare
    await offline.resume('f')
    await reaches({ state: 'ready' })
  })
})

test('the newest come first, but the episodes of a series in their order; what a deleted profile has left goes', async () => {
  const { offline, sent } = await setUp()
  offline.close()
  const table = downloadsTable(await openOfflineDb(indexedDB))
  const put = (itemId: string, createdAt: number, more: Partial<DownloadRecord> = {}) =>
    table.put(downloadRecord({ key: itemId, file: itemId, itemId, createdAt, profileId: 'a', serverId: 's', ...more }))
  const episode = (season: number, number: number) => ({ seriesId: 'tide', season, episode: number })
  await put('old', 1)
  await put('2x1', 2, episode(2, 1))
  await put('1x1', 3, episode(1, 1))
  await put('1x2', 4, episode(1, 2))
  const track = (trackNumber: number) => ({ kind: 'track', album: { id: 'x', name: 'X' }, trackNumber }) as const
  await put('track1', 5, track(1))
  await put('track2', 6, track(2))
  await put('new', 7)
  await put('gone', 8, { profileId: 'b' })
  const watched = { kind: 'watched', itemId: 'gone', at: '' } as const
  await new Outbox(outboxTable(await openOfflineDb(indexedDB))).add({ ...watched, profileId: 'b' })
  const page = await openPage(sent)
  // A series or an album stands where its newest member belongs: the tracks reach 6, the episodes
  // 4, so they come between `new` with 7 and `old` with 1. Inside a group the numbers decide, not
  // the time: 2x1 was stored before 1x1 and still follows 1x2. `gone` belongs to profile `b` and
  // is not shown.
  expect(page.items.map(({ itemId }) => itemId).join(' ')).toBe('new track1 track2 1x1 1x2 2x1 old')

  // Of another account, it may come back.
  await page.refresh()
  expect([page.all.length, page.busy()]).toEqual([8, true])
  // A profile counts as gone when this account has had it and lists it no more. So `b` is listed
  // once under anna, and then `choose('a')` leaves it out; its record goes, and the count falls
  // from 8 to 7.
  profileState.set({ items: [{ id: 'a', selected: true }, { id: 'b' }] as Profile[], max: 5 })
  page.wake()
  choose('a')
  page.wake()
  await expect.poll(() => [page.all.length, page.busy()]).toEqual([7, false])

  await page.dropAccount()
  expect(page.all).toEqual([])
})

test('a profile that is missing under another account is not gone', () => {
  const owner = new Owner()
  const seen = (account: string, ...ids: string[]) => {
    session.signedIn({ id: account, session_id: crypto.randomUUID() } as Account)
    profileState.set({ items: ids.map((id) => ({ id }) as Profile), max: 5 })
    return owner.goneProfiles()
  }
  // In ben's turn `a` and `b` are missing too, but they were noted for anna and say nothing about
  // his account. On her return `b` is missing from a list that once had it.
  expect([seen('anna', 'a', 'b'), seen('ben', 'c'), seen('anna', 'a')]).toEqual([[], [], ['b']])
})

describe('a deletion', () => {
  test('holds up a new download only while it is on its way', async () => {
    const answer = deferred()
    const sent = answerApi({ 'DELETE /offline/downloads/x': () => answer.promise, 'DELETE /offline/downloads/y': {} })
    const deletions = new Deletions(new Owner())
    for (const itemId of ['x', 'y']) deletions.queueDelete('a', itemId)
    const all = deletions.sendDeletes()
    // The action reads the log at the moment it is let through. By then `x` has been sent and `y`
    // has not: the new download gets its turn between two deletions and does not wait for the rest
    // of the queue, which is still sent afterwards.
    const sentBefore = deletions.supersede(
      'a',
      async () => sent.map(({ call }) => call),
      () => [],
    )
    answer.resolve()
    expect(await sentBefore).toEqual(['DELETE /offline/downloads/x'])
    await all
    expect(deletions.deletes()).toEqual([])
  })

  test('waits for the server, and is called off by a new download', async () => {
    const { offline, answers, sent, downloaded, polled } = await setUp({
      'DELETE /offline/downloads/f': refusal(500, 'internal'),
    })
    await downloaded()
    await offline.remove('f')
    await polled()
    expect(offline.all).toEqual([])
    // The copy is gone from the device at once, while the refused request is kept and sent again;
    // more than one call shows the repetition.
    await expect.poll(() => count(sent, 'DELETE /offline/downloads/f')).toBeGreaterThan(1)

    await downloaded()
    // Would take the deletion if it still came. It must not, since the film has been asked for
    // anew and the server would delete the new download.
    const deleted = vi.fn()
    answers['DELETE /offline/downloads/f'] = deleted
    await polled()
    expect(deleted).not.toHaveBeenCalled()
  })

  test('by the server waits until the last playback has ended', async () => {
    const { offline, server, downloaded } = await setUp()
    await downloaded()
    const [first, second] = [await offline.local('f'), await offline.local('f')]
    server.removed = ['f']
    await offline.sync()
    first?.release()
    // The same playback released twice has to count once. Otherwise this call would stand for the
    // second playback, and the film would be taken from under it.
    first?.release()
    await offline.refresh()
    expect(offline.ready).toHaveLength(1)
    second?.release()
    await expect.poll(() => offline.all).toEqual([])
  })

  test('in another tab leaves a film to whoever watches it, and is called off by a new download', async () => {
    const { offline, sent, downloaded } = await setUp()
    await downloaded()
    const other = await openPage(sent)
    const readable = async (copy?: LocalPlayback) =>
      (await fetch(copy?.url ?? '')).blob().then(bytesOf, () => undefined)

    const first = await offline.local('f')
    await other.remove('f')
    await other.refresh()
    expect([other.all.length, await readable(first)]).toEqual([0, FILM])
    const told = count(sent, 'PUT /offline/downloads/f')
    await other.download(card, 'phone')
    // A download that fetches its file reports twice, first `downloading` and then `ready`. The
    // single `ready` shows that the deletion was called off and the stored file was used again.
    const since = () => bodies(sent, 'PUT /offline/downloads/f').slice(told)
    await expect.poll(since).toEqual([{ state: 'ready', bytes_done: FILM.length }])
    first?.release()
    await expect.poll(lockNames).toEqual([])
    await other.refresh()
    const again = await other.local('f')
    expect(await readable(again)).toEqual(FILM)

    await offline.remove('f')
    again?.release()
    await expect.poll(lockNames).toEqual([])
    await other.refresh()
    expect(other.all).toEqual([])
  })

  test('of a film that still plays leaves room for another quality of it, and ends with the player', async () => {
    const { offline, server, downloaded, reaches } = await setUp()
    await downloaded()
    const copy = await offline.local('f')
    await offline.remove('f')
    // The server has to have taken the deletion before the new request, or the deletion would
    // strike the list that the request makes.
    await expect.poll(() => server.held).toEqual([])
    server.file = someBytes(700, 2)
    await offline.download(card, 'tablet')
    await reaches({ state: 'ready', preset: 'tablet', size: 700 })
    // The old 500 bytes are still readable while the new copy has its 700, so the two lie side by
    // side and share no files.
    expect(await (await fetch(copy?.url ?? '')).blob().then(bytesOf)).toEqual(FILM)

    copy?.release()
    const place = await (await navigator.storage.getDirectory()).getDirectoryHandle('orvan-offline')
    const files = async () => {
      const names: string[] = []
      for await (const [name, { kind }] of place.entries()) if (kind === 'directory') names.push(name)
      return names
    }
    // With the player gone its files go too; one directory is left, that of the new copy.
    await expect.poll(files).toHaveLength(1)
    expect((await offline.fileOf('f'))?.blob.size).toBe(700)
  })

  test('outlives the tab that asked for it, and hides the film from every other', async () => {
    const { offline, sent, downloaded } = await setUp()
    await downloaded()
    const copy = await offline.local('f')
    const other = await openPage(sent)
    await other.remove('f')
    other.close()

    expect((await openPage(sent)).all).toEqual([])
    await offline.refresh()
    expect(offline.all).toEqual([])
    expect(await (await fetch(copy?.url ?? '')).blob().then(bytesOf)).toEqual(FILM)
    // Reads the table itself. The managers' lists already hide the record, but it has to stay
    // stored until the playback ends, so that whichever page is left can finish the deletion.
    const stored = async () => downloadsTable(await openOfflineDb(indexedDB)).all()
    expect(await stored()).toHaveLength(1)
    copy?.release()
    await expect.poll(stored).toEqual([])
  })
})

describe('what was watched', () => {
  test('without a network is kept, the last position alone, and told before the rules are evaluated', async () => {
    const { offline, sent, downloaded, reaches } = await setUp({ 'GET /offline/rules': { items: [rule] } })
    await downloaded()
    dispatchEvent(new Event('offline'))
    // 95 of 100 seconds is 0.95, above the share of 0.9 from which a copy counts as watched here.
    offline.played('f', 95, 100)
    for (const [positionS, at] of [
      [10, '1'],
      [95, '2'],
    ] as const) {
      offline.queue({ kind: 'progress', itemId: 'f', sessionId: 'x', positionS, at })
    }
    offline.queue({ kind: 'unwatched', itemId: 'other' })
    await reaches({ watched: true, positionS: 95 })
    // Three operations were queued. The two positions belong to the same session and item, so the
    // later, 95, takes the place of 10; with `unwatched` that makes two.
    await expect.poll(() => offline.waiting).toBe(2)

    // Emptied in place, since the answering side goes on writing to this same array.
    sent.length = 0
    dispatchEvent(new Event('online'))
    await expect.poll(() => count(sent, 'POST /offline/rules/evaluate')).toBeGreaterThan(0)
    // The first POST after the return has to be the sync. Rules that were evaluated before it
    // would decide on what to keep without knowing that `f` has been watched.
    expect(sent.find(({ call }) => call.startsWith('POST'))?.body).toMatchObject({
      ops: [{ position_s: 95, session_id: 'x' }, { kind: 'unwatched' }],
      inventory: ['f'],
    })
    expect(offline.waiting).toBe(0)
  })

  test('on another device is where a copy goes on, unless it was played further here', async () => {
    const item = { id: 'f', name: 'Film', kind: 'film' }
    const { offline, answers, halfway, reaches, sent } = await setUp({
      'GET /items/f': { ...item, watch: { position_s: 40 } },
    })
    const line = await halfway()
    sent.length = 0
    // Without a copy the server is asked to play it, and nobody waits for another answer first.
    expect([await offline.local('f'), count(sent, 'GET /items/f')]).toEqual([undefined, 0])
    line.resolve()
    await reaches({ state: 'ready' })
    const opensAt = async () => {
      const copy = await offline.local('f')
      copy?.release()
      return copy?.download.positionS
    }
    dispatchEvent(new Event('offline'))
    // Nobody can be asked while the page is offline, so `catchUp` returns before any request. The
    // 40 was stored with the copy.
    expect(await opensAt()).toBe(40)

    dispatchEvent(new Event('online'))
    answers['GET /items/f'] = { ...item, watch: { position_s: 60 } }
    expect(await opensAt()).toBe(60)
    // Privately, so that the server does not hear of it.
    offline.played('f', 70, 100)
    await expect.poll(() => offline.find('f')?.positionS).toBe(70)
    // The server still says 60, which is what was last heard from it. An unchanged word brings
    // nothing new, so the private 70 stays.
    expect(await opensAt()).toBe(70)

    answers['POST /offline/sync'] = refusal(500, 'internal')
    offline.queue({ kind: 'progress', itemId: 'f', sessionId: 'x', positionS: 70 })
    await expect.poll(() => offline.waiting).toBe(1)
    answers['GET /items/f'] = { ...item, watch: { position_s: 65 } }
    // The server's word has changed to 65, but an operation for this item is still waiting.
    // `catchUp` stops at that, as the server speaks without knowing of the 70.
    expect(await opensAt()).toBe(70)
  })

  test('on another device is where a copy goes on without a network, though nobody has opened it since', async () => {
    const item = { id: 'f', name: 'Film', kind: 'film' }
    const { answers, downloaded, sent } = await setUp()
    await downloaded()
    answers['GET /items/f'] = { ...item, watch: { position_s: 60 } }
    // `catchUpAll` asks for this list once, at most 12 titles, and reads an item by itself where
    // the place differs from the one last heard: here 60 against none.
    answers['GET /me/continue?limit=12&resume_only=true'] = { items: [{ item, position_s: 60 }] }
    const next = await openPage(sent)
    await expect.poll(() => next.find('f')?.positionS).toBe(60)

    // Watched to its end, it is no longer among those that were begun.
    answers['GET /items/f'] = { ...item, watch: { watched: true } }
    // A copy that is not in the list counts as being at 0. That differs from the 60 heard before,
    // so the item is read and turns out to be watched.
    answers['GET /me/continue?limit=12&resume_only=true'] = { items: [] }
    const last = await openPage(sent)
    await expect.poll(() => last.find('f')).toMatchObject({ watched: true })
  })

  test('since the server was told is not taken back by its answer', async () => {
    const { offline, answers, downloaded, sent } = await setUp()
    await downloaded()
    const answer = deferred<object>()
    answers['POST /offline/sync'] = () => answer.promise
    const watch = (positionS: number) => {
      offline.played('f', positionS, 100)
      offline.queue({ kind: 'progress', itemId: 'f', sessionId: 'x', positionS })
    }
    sent.length = 0
    watch(10)
    await expect.poll(() => bodies<OfflineSyncRequest>(sent, 'POST /offline/sync')[0]?.ops).toHaveLength(1)
    watch(40)
    await expect.poll(() => offline.find('f')?.positionS).toBe(40)
    // Read from the table, because what matters is that the 40 has replaced the 10 in storage
    // while the request with the 10 is still open.
    const waiting = async () => (await outboxTable(await openOfflineDb(indexedDB)).all()).map((op) => op.positionS)
    await expect.poll(waiting).toEqual([40])
    const [first] = bodies<OfflineSyncRequest>(sent, 'POST /offline/sync')
    // Set before the answer is let go. An answer with results starts another pass, and one that
    // was taken would send the 40 at once; `f` has to stay untold for the old state of 10 to be
    // passed over.
    answers['POST /offline/sync'] = refusal(500, 'internal')
    answer.resolve({ results: first?.ops.map(({ id }) => ({ id, state: { item_id: 'f', position_s: 10 } })) })
    await offline.sync()
    expect(offline.find('f')?.positionS).toBe(40)
  })

  test('while the server was asked for the place is newer than what it says', async () => {
    const { offline, answers, downloaded, sent } = await setUp()
    await downloaded()
    const item = deferred<object>()
    answers['GET /items/f'] = () => item.promise
    answers['POST /offline/sync'] = refusal(500, 'internal')
    sent.length = 0
    const opening = offline.local('f')
    await expect.poll(() => count(sent, 'GET /items/f')).toBe(1)
    offline.played('f', 40, 100)
    offline.queue({ kind: 'progress', itemId: 'f', sessionId: 'x', positionS: 40 })
    await expect.poll(() => offline.waiting).toBe(1)
    // Has to come within the 2 seconds that `catchUp` waits. Later than that it would be ignored
    // anyway, and the second look at the outbox, which turns the 10 down here, would not be
    // reached.
    item.resolve({ id: 'f', name: 'Film', kind: 'film', watch: { position_s: 10 } })
    const copy = await opening
    copy?.release()
    expect(copy?.download.positionS).toBe(40)
  })

  test('stays until the server has taken it', async () => {
    const { offline, answers, sent } = await setUp()
    const takes = [{ itemId: 'one' }, { itemId: 'two' }]
    answers['POST /offline/sync'] = ({ body }) => {
      const { ops } = body as OfflineSyncRequest
      // Takes the first item alone. The first pass has one result, so a second follows with `two`;
      // it comes back without results, and the loop ends with one operation left.
      return { results: ops.filter(({ item_id }) => item_id === takes[0]?.itemId), removed: [] }
    }
    dispatchEvent(new Event('offline'))
    for (const { itemId } of takes) offline.queue({ kind: 'watched', itemId })
    await expect.poll(() => offline.waiting).toBe(2)
    dispatchEvent(new Event('online'))
    await expect.poll(() => offline.waiting).toBe(1)
    expect(bodies<OfflineSyncRequest>(sent, 'POST /offline/sync').at(-1)?.ops).toMatchObject([{ item_id: 'two' }])
  })

  test('is told again while a proxy answers for the server, as nothing tells when that is back', async () => {
    const { offline, answers, sent } = await setUp()
    const takes = answers['POST /offline/sync']
    answers['POST /offline/sync'] = () => new Response('Bad Gateway', { status: 502 })
    // Replaced before anything is queued, so that the wait of the sync is on the faked clock. The
    // other timers and the date stay real, since storage and locks work on their own time.
    vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] })
    const later = async () => {
      // One second for each look: the first sync is due after 1.5 seconds, the repetition 15
      // seconds after the failure.
      await vi.advanceTimersByTimeAsync(1000)
      return [count(sent, 'POST /offline/sync'), offline.waiting]
    }
    offline.queue({ kind: 'watched', itemId: 'one' })
    await expect.poll(later).toEqual([1, 1])
    answers['POST /offline/sync'] = takes
    await expect.poll(later).toEqual([expect.any(Number), 0])
  })

  test('is answered for the profile that asked, never for the one chosen meanwhile', async () => {
    const { offline, answers, downloaded, sent } = await setUp()
    await downloaded()
    choose('b')
    await downloaded()
    choose('a')
    const answer = deferred<object>()
    answers['POST /offline/sync'] = () => answer.promise
    sent.length = 0
    const syncs = [offline.sync()]
    await expect.poll(() => count(sent, 'POST /offline/sync')).toBe(1)
    answers['POST /offline/sync'] = { results: [], removed: [] }
    choose('b')
    syncs.push(offline.sync())
    // The removal was said about profile `a` and arrives when `b` is chosen. Both have a copy of
    // `f`; taken for the current profile, the answer would cost `b` its own.
    answer.resolve({ results: [], removed: ['f'] })
    await Promise.all(syncs)
    expect(offline.all).toHaveLength(2)
  })

  test('is not told by a tab whose profile another tab has left', async () => {
    const { offline, downloaded, sent } = await setUp()
    await downloaded()
    // What another tab would have written when it chose `b`. The browser sends no storage event to
    // the page that writes, so this one is not told and has to notice it by itself.
    localStorage.setItem('orvan.offline.profile', '"b"')
    sent.length = 0
    await offline.sync()
    await offline.pause('f')
    await offline.remove('f')
    await offline.loadRules()
    expect(sent).toEqual([])
  })
})

test('nothing is asked for in a tab whose profile another tab has left: the other one would get it', async () => {
  const { offline, answers, sent } = await setUp()
  localStorage.setItem('orvan.offline.profile', '"b"')
  answers['GET /profiles'] = { items: [{ id: 'b', selected: true }], max: 5 }
  sent.length = 0
  const asked = [offline.download(card, 'phone'), offline.putRule('tide', rule), offline.removeRule('tide')]
  await Promise.all(asked.map((each) => expect(each).rejects.toThrow('another tab')))
  // Reading is allowed, since the tab has to ask which profile is chosen now. `demandSpeaker` then
  // throws before a change is sent, which the server would have booked on `b`.
  expect(sent.filter(({ call }) => !call.startsWith('GET'))).toEqual([])
})

test('without a sign-in the last profile’s downloads and rules are there', async () => {
  const { offline, downloaded } = await setUp({ 'GET /offline/rules': { items: [rule] } })
  await downloaded()
  await offline.loadRules()
  offline.close()
  session.anonymous()
  const later = new OfflineManager()
  managers.push(later)
  await later.start()
  await later.loadRules()
  // The rule comes from storage. As nobody may speak to the server, `load` shows it and marks it
  // stale.
  expect([later.find('f')?.state, later.ruleFor('tide'), later.rulesStale]).toEqual(['ready', rule, true])
})

test('a rule that is removed from another device stays on this one', async () => {
  const { offline, sent } = await setUp({
    'GET /offline/rules': { items: [rule] },
    'DELETE /offline/rules/tide?target_device_id=phone': undefined,
  })
  await offline.loadRules()
  await offline.removeRule('tide', { id: 'phone' } as Device)
  // The request names the other device, so its success must not be noted as a change of this one's
  // rules.
  expect([count(sent, 'DELETE /offline/rules/tide?target_device_id=phone'), offline.ruleFor('tide')]).toEqual([1, rule])
})

describe('a server that sees a new device in this one', () => {
  test('is asked again for what is unfinished, which goes once it is deleted there', async () => {
    const { offline, halfway, server, answers, polled, reaches, sent } = await setUp()
    const line = await halfway()
    await offline.pause('f')
    line.resolve()
    // From here on the server knows nothing of what was arranged under the former identity. Its
    // empty list is no sign of a deletion until it has been asked again.
    shellLink.seenAs = 'new'
    server.held = []
    const ask = answers['POST /offline/downloads']
    answers['POST /offline/downloads'] = refusal(422, 'download_quota.queued')
    await polled()
    // The refused request leaves the record as it was: the server has not answered for it yet, so
    // it is not dropped as unlisted.
    await reaches({ state: 'paused', reason: 'user' })

    answers['POST /offline/downloads'] = ask
    sent.length = 0
    await polled()
    await reaches({ state: 'paused', reason: 'user' })
    expect(bodies(sent, 'POST /offline/downloads')).toMatchObject([{ item_id: 'f', preset: 'phone' }])
    server.held = []
    // The request has been taken in the meantime, so now the same empty list does mean that the
    // download was deleted there.
    await polled()
    expect(offline.all).toEqual([])
  })

  test('hears what is ready before it can have it removed, and gets the rules back', async () => {
    let known = [rule]
    const { offline, downloaded, server, answers, polled, sent } = await setUp({
      'GET /offline/rules': () => ({ items: known }),
      'PUT /offline/rules/tide': refusal(503, 'unavailable'),
    })
    await downloaded()
    await offline.loadRules()
    shellLink.seenAs = 'new'
    known = []
    Object.assign(server, { held: [], removed: ['f'] })
    await offline.sync()
    await offline.loadRules()
    // The copy survives the `removed` list because the server has not heard of it under the new
    // identity. The rule could not be given back, so the stored list stays as it is and is marked
    // stale.
    expect([offline.ready.length, offline.rulesStale, offline.ruleFor('tide')]).toMatchObject([1, true, rule])

    // One that is saved now is heard, but not the others with it.
    const other = { ...rule, series_id: 'ebb' }
    answers['PUT /offline/rules/ebb'] = () => {
      known = [other]
      return { rule: other }
    }
    // Saving marks this rule alone as heard. `tide` keeps its former mark, or nobody would give it
    // back to the server.
    await offline.putRule('ebb', rule)
    answers['PUT /offline/rules/tide'] = () => {
      known = [other, rule]
      return { rule }
    }
    server.removed = []
    sent.length = 0
    await polled()
    const calls = sent.map(({ call }) => call)
    // `compare` loads the rules before it registers copies, so that the server can count an
    // episode as the rule's own.
    expect(calls.indexOf('PUT /offline/rules/tide')).toBeLessThan(calls.indexOf('PUT /offline/downloads/f'))
    expect(bodies(sent, 'PUT /offline/downloads/f')).toMatchObject([{ state: 'ready', imported: { size: 500 } }])
    expect([offline.rulesStale, offline.ruleFor('tide')]).toMatchObject([false, rule])
    // The same empty answer as before, but the server has heard of both rules by now. Their
    // absence means that they were removed, and the device follows.
    known = []
    await offline.loadRules()
    expect(offline.rules).toEqual([])
  })

  test('does not lose the rules when two read them at once', async () => {
    let known = [rule]
    const late = deferred()
    const { offline, answers, sent } = await setUp({
      'GET /offline/rules': () => ({ items: known }),
      'PUT /offline/rules/tide': () => {
        known = [rule]
        return { rule }
      },
    })
    await offline.loadRules()
    shellLink.seenAs = 'new'
    known = []
    const read = answers['GET /offline/rules']
    answers['GET /offline/rules'] = () => late.promise.then(() => ({ items: [] }))
    const reads = count(sent, 'GET /offline/rules')
    const slow = offline.loadRules()
    await expect.poll(() => count(sent, 'GET /offline/rules')).toBeGreaterThan(reads)
    answers['GET /offline/rules'] = read
    await offline.loadRules()
    late.resolve()
    // The slow reading noted `tide` as unheard before it asked. By the time its empty answer
    // arrives the other reading has given the rule back and marked it as heard; had it looked only
    // then, it would have stored the empty list.
    await slow
    expect(offline.rules).toMatchObject([rule])
  })
})

/**
 * Goes silent at the first message, without an answer or an error, so the page has to notice that
 * by itself and do the reading.
 */
class DyingWorker extends Worker {
  override postMessage() {
    this.terminate()
  }
}

// The last column is how often the page reads the file itself. A worker has its own copy of
// `OfflineStore`, which the spy on the page's prototype does not see.
test.each([
  ['a worker', Worker, 0],
  ['the page, after a worker that has died', DyingWorker, 1],
  ['the page, where no worker starts', undefined, 1],
])('a damaged download is found out by the export in %s, and can be fetched again', async (_, Kind, readByPage) => {
  const disk = await (await navigator.storage.getDirectory()).getDirectoryHandle('disk', { create: true })
  vi.stubGlobal('showDirectoryPicker', async () => disk)
  const { offline, downloaded, reaches } = await setUp()
  await downloaded()
  const place = await navigator.storage.getDirectory()
  const parts = await (await place.getDirectoryHandle('orvan-offline')).getDirectoryHandle('a%2Fs%2Ff')
  // As many bytes as before, but different ones: the size still fits, and only the digest can
  // tell. The directory is the key `a/s/f` with its slashes encoded.
  await writeFile(parts, '00000.part', new Blob([someBytes(500, 7)]))

  vi.stubGlobal('Worker', Kind)
  const read = vi.spyOn(OfflineStore.prototype, 'file')
  const onProgress = vi.fn()
  expect((await offline.exportFolder(onProgress))?.items).toMatchObject([{ status: 'integrity' }])
  expect(read).toHaveBeenCalledTimes(readByPage)
  expect(onProgress).toHaveBeenCalledWith('a/s/f', { bytes: 500, size: 500 })
  expect(offline.find('f')).toMatchObject({ state: 'failed', reason: 'integrity' })
  // The new transfer has to run in the page again, where the replaced `fetch` answers it.
  vi.stubGlobal('Worker', undefined)
  await offline.resume('f')
  await reaches({ state: 'ready' })
})

test('a film that is deleted and fetched anew while others are exported is not taken for a damaged one', async () => {
  const disk = await (await navigator.storage.getDirectory()).getDirectoryHandle('disk', { create: true })
  vi.stubGlobal('showDirectoryPicker', async () => disk)
  const { offline, downloaded, reaches, server } = await setUp()
  await downloaded()
  const better = someBytes(700, 3)
  // Makes the exchange at the worst moment, after the export has chosen its copies and before it
  // reads this one. The replacement is used up by then, so `this.file` reads the new file.
  vi.spyOn(OfflineStore.prototype, 'file').mockImplementationOnce(async function (this: OfflineStore, key) {
    await offline.remove('f')
    server.file = better
    await offline.download(card, 'tablet')
    await reaches({ state: 'ready', preset: 'tablet' })
    return this.file(key)
  })
  expect((await offline.exportFolder())?.items).toMatchObject([{ status: 'integrity' }])
  // The export compared the new bytes with what it knew of the old copy. Marking the record as
  // damaged for that would make a good file unavailable.
  expect(await bytesOf((await offline.fileOf('f'))?.blob ?? new Blob())).toEqual(better)
  expect((await offline.exportFolder())?.items).toMatchObject([{ status: 'written' }])
})

test('an import is kept out of the inventory until the server has answered, and another server’s can be saved and deleted', async () => {
  const disk = await (await navigator.storage.getDirectory()).getDirectoryHandle('disk', { create: true })
  for (const id of ['s', 'elsewhere']) {
    const download = downloadRecord({
      itemId: id === 's' ? 'f' : 'g',
      kind: 'film',
      title: id,
      size: 500,
      positionS: 40,
    })
    const entries = [{ download, blob: async () => new Blob([FILM]) }]
    await exportToFolder(entries, { files: pickedFolder(disk), server: { id, name: '' }, app: '' })
  }
  vi.stubGlobal('showDirectoryPicker', async () => disk)
  vi.mocked(shellPlatform).mockResolvedValue(browserPlatform({ client: 'macos' }))
  const { offline, answers, sent, reaches } = await setUp({ 'PUT /offline/downloads/f': refusal(500, 'internal') })

  expect(await offline.importFolder()).toEqual({ imported: 2, already: 0, skipped: 0, failed: 0 })
  expect(await offline.importFolder()).toMatchObject({ imported: 0, already: 2 })
  expect((await offline.exportFolder())?.items.map(({ status }) => status)).toEqual(['already', 'already'])
  await offline.sync()
  // Nothing is waiting, and neither copy may go into the inventory: `f` is not yet answered for,
  // and `g` belongs to another server.
  expect(count(sent, 'POST /offline/sync')).toBe(0)

  answers['PUT /offline/downloads/f'] = undefined
  offline.wake()
  await reaches({ registered: true })
  const own = await offline.local('f')
  expect(own?.download.positionS).toBe(40)
  own?.release()
  const foreign = offline.items.find(({ itemId }) => itemId === 'g')
  expect((await offline.fileOf('g', foreign?.key))?.blob.size).toBe(500)
  // Not found as a download of this server, though it is in `items` and can still be played
  // through `local`.
  expect(offline.find('g')).toBeUndefined()
  const copy = await offline.local('g')
  expect(copy?.download.title).toBe('elsewhere')
  copy?.release()
  // Leaves no trace in the outbox: this server does not know the item and would never take the
  // operation, which would then wait for good.
  offline.queue({ kind: 'watched', itemId: 'g' })
  await offline.remove('g')
  await offline.sync()
  expect(offline.items).toHaveLength(1)
  expect(bodies(sent, 'POST /offline/sync').at(-1)).toMatchObject({ inventory: ['f'] })
  expect(count(sent, 'DELETE /offline/downloads/g')).toBe(0)
})

test('a newer version in another tab ends all work and asks for the update', async () => {
  const { offline, halfway } = await setUp()
  await halfway()
  // The transfer that is cut off ends in a failure, which `Transfers` writes to the console.
  vi.spyOn(console, 'error').mockImplementation(() => {})
  await openOfflineDb(indexedDB, undefined, offlineMigrations, 3)
  await expect.poll(() => offline.live).toEqual({})
  expect([offline.status, offline.busy()]).toEqual(['unavailable', false])
  await vi.waitFor(() => expect(schemaTooNew).toHaveBeenCalled())
  await expect(offline.download(card, 'phone')).rejects.toThrow('offline storage is not available')
})
