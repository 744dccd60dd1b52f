/*
 * Runs the Android platform against the fake shell of `openAndroid`, which records bridge calls
 * and lets a test emit events or refuse a method. The download tests share `running`, which starts
 * one run and hands back `finish` to end it with an outcome from the shell. The later tests cover
 * the music index, the network monitor, and the server with its sign-in.
 */
import { describe, expect, onTestFinished, test, vi } from 'vitest'
import { MIB, openAndroid } from '../native/testing.ts'
import type { DownloadRecord } from '../storage/records.ts'

const key = 'p/film'

/**
 * Creates the record, starts its run and returns once the shell has been asked to start. The run
 * is still open then, and `finish` settles it.
 */
async function running(fields: Partial<DownloadRecord> = {}, abortAtOnce = false) {
  const shell = await openAndroid((method) => method === 'start')
  const { host, platform, create } = shell
  await create(fields)
  const stop = new AbortController()
  const onProgress = vi.fn()
  const ended = platform.downloader.run({ key, url: 'u', requestedAt: 1, wifiOnly: false }, stop.signal, onProgress)
  // Aborts in the same turn as `run`, before the start call has been awaited.
  if (abortAtOnce) stop.abort('network')
  // The run reaches the bridge asynchronously, so a test that emitted events earlier could find
  // nobody waiting for them.
  await vi.waitFor(() => expect(host.callsOf('OrvanDownloads.start')).toHaveLength(1))
  const finish = (outcome: object) => {
    host.emit('OrvanDownloads.finished', { key, ...outcome })
    return ended
  }
  return { ...shell, stop, onProgress, finish }
}

describe('downloads', () => {
  test.each([
    [
      { outcome: 'ready', size: 65 * MIB, sha256: 'abc', contentType: 'application/octet-stream' },
      { state: 'ready', parts: 2, bytesDone: 65 * MIB, sha256: 'abc', contentType: 'video/mp4' },
    ],
    [{ outcome: 'ready', size: 1, sha256: 'abc', contentType: 'audio/mp4' }, { contentType: 'audio/mp4' }],
    [
      { outcome: 'paused', bytes: 100 * MIB, reason: 'no_space' },
      { state: 'paused', reason: 'no_space', parts: 1, bytesDone: 64 * MIB, size: 200 * MIB },
    ],
    [{ outcome: 'integrity' }, { state: 'failed', reason: 'integrity', parts: 0, bytesDone: 0 }],
  ])('the outcome %o is stored', async (outcome, stored) => {
    // Parts are 64 MiB here. A pause at 100 MiB keeps one part and 64 MiB, below the 128 MiB
    // stored before, while 65 MiB that are ready count as two parts. The type
    // `application/octet-stream` does not replace the `video/mp4` of the record.
    const { finish, downloads } = await running({ size: 200 * MIB, parts: 2, bytesDone: 128 * MIB })
    expect(await finish(outcome)).toMatchObject(stored)
    // The record in the table has to agree with what the run returned.
    expect(await downloads.get(key)).toMatchObject(stored)
  })

  test("a record of the browser's store begins again, and progress counts whole parts of this run only", async () => {
    const { host, onProgress, finish } = await running({ backend: 'idb', partSize: 16 * MIB, parts: 1, bytesDone: 9 })
    // The 9 bytes that the record counts belong to another backend, so the shell is told to begin
    // at offset 0. The slash of the key is escaped in the file name.
    expect(host.callsOf('OrvanDownloads.start')).toMatchObject([{ offset: 0, name: 'p%2Ffilm.orvan' }])
    // An event for a key without a run must not reach this run's callback.
    host.emit('OrvanDownloads.progress', { key: 'other', bytes: 1, size: 2 })
    host.emit('OrvanDownloads.progress', { key, bytes: 70 * MIB, size: 90 * MIB })
    // Of 70 MiB received only one part of 64 MiB is whole, and only that counts as stored.
    expect(onProgress.mock.calls).toEqual([[{ bytes: 70 * MIB, stored: 64 * MIB, size: 90 * MIB }]])
    await finish({ outcome: 'integrity' })
  })

  test('an address that runs out fails the run, and what was fetched stays', async () => {
    const { host, downloads, finish } = await running()
    host.emit('OrvanDownloads.progress', { key, bytes: 130 * MIB, size: 200 * MIB })
    // The run rejects instead of returning a record, so the caller can tell an expired address
    // from a pause.
    await expect(finish({ outcome: 'gone', status: 410 })).rejects.toMatchObject({ name: 'UrlGoneError', status: 410 })
    // The last progress stood at 130 MiB, which leaves two whole parts, 128 MiB.
    expect(await downloads.get(key)).toMatchObject({ parts: 2, bytesDone: 128 * MIB })
  })

  test('an abort before the shell has the job reaches it afterwards, with its reason', async () => {
    const { host } = await running({}, true)
    await vi.waitFor(() => expect(host.callsOf('OrvanDownloads.cancel')).toEqual([{ key, reason: 'network' }]))
    // The cancel has to come after the start, or the shell would be asked to cancel a job it does
    // not know yet.
    expect(host.calls.at(-1)?.name).toBe('OrvanDownloads.cancel')
  })

  test('a download that was deleted during its transfer does not come back', async () => {
    const { stop, downloads, finish } = await running()
    stop.abort()
    // Deleted between the abort and the shell's answer, so the late outcome finds no record and
    // must not create one.
    await downloads.delete(key)
    await finish({ outcome: 'paused', bytes: 5, reason: 'user' })
    expect(await downloads.all()).toEqual([])
  })
})

test('the music index is sent once for writes close together, when it differs, and again after a failure', async () => {
  vi.useFakeTimers()
  onTestFinished(() => void vi.useRealTimers())
  const { host, create } = await openAndroid()
  const sent = async () => {
    // As long as the delay of the index, so a pending send fires within this step.
    await vi.advanceTimersByTimeAsync(500)
    // Gives the number of tracks in each call so far, so a result that has not grown means that
    // nothing was sent.
    return host.callsOf('OrvanStorage.setMusicIndex').map(({ tracks }) => (tracks as unknown[]).length)
  }
  await create({ itemId: 'a', state: 'ready', kind: 'track' })
  await create({ itemId: 'b', state: 'ready', contentType: 'audio/flac' })
  expect(await sent()).toEqual([2])
  await create({ itemId: 'film', state: 'ready' })
  await create({ itemId: 'coming', kind: 'track' })
  await create({ itemId: 'deleted', state: 'ready', kind: 'track', deleted: true })
  // None of the three is listed: the film is not audio, one track is not ready and one is deleted.
  // The list stays the same and no second call is made.
  expect(await sent()).toEqual([2])

  host.refuse('OrvanStorage.setMusicIndex', 'EIO')
  await create({ itemId: 'c', state: 'ready', kind: 'track' })
  // The refused call is recorded too, hence the 3.
  expect(await sent()).toEqual([2, 3])
  await create({ itemId: 'another film' })
  // This write adds no music, yet the same three tracks go out again because the failure made the
  // index forget what it had sent.
  expect(await sent()).toEqual([2, 3, 3])
})

test('the network is reported only when it really changes', async () => {
  const { host, platform } = await openAndroid()
  const changed = vi.fn()
  platform.network.onChange(changed)
  for (const type of ['wifi', 'cellular', 'cellular', 'none'] as const) host.setNetwork(type)
  // Four reports make two calls: the first `wifi` and the repeated `cellular` change nothing.
  expect(changed.mock.calls).toEqual([['cellular'], ['none']])
})

test('the one server keeps its sign-in when it moves, and being signed out is no failure', async () => {
  const { host, platform } = await openAndroid()
  const { servers, session } = platform
  expect(await servers.list()).toEqual([])
  await servers.save('id', 'https://old.test/media/', 'name')
  // Signed out gives undefined, where the refusal at the end of this test has to throw.
  expect(await session.access()).toBeUndefined()
  await session.signIn({ access_token: 'a', refresh_token: 'r', expires_in_s: 900, image_grant: 'g' })
  await servers.move('https://old.test/media/', 'https://new.test/')
  // The id and the name given to `save` are not kept; both come from the fixed id and the address.
  expect(await servers.list()).toEqual([
    { id: 'current', origin: 'https://new.test', path: '', name: 'new.test', current: true },
  ])
  expect(await session.access()).toBe('a')
  host.refuse('OrvanSecrets.access', 'ELOCKED')
  await expect(session.access()).rejects.toMatchObject({ code: 'ELOCKED' })
})
