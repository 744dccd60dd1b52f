/*
 * Tests the macOS platform against a simulated shell: refusals, downloads, the forms that bytes
 * come in, locations and updates. The host records the commands that it gets and can emit events
 * or refuse a command. Tests that need a live transfer begin with `running`, play events into it
 * and then look at the record that is left. Sizes are chosen around parts of 64 MiB, as only whole
 * parts count as done.
 */
import { describe, expect, test, vi } from 'vitest'
import { Drive, sha256Of } from '../../../../local-server/native/drive.ts'
import { MIB, openMacos } from '../native/testing.ts'
import { textOf } from '../storage/bytes.ts'
import type { DownloadRecord } from '../storage/records.ts'
import { ShellError } from './bridge.ts'

const key = 'p/film'
/**
 * The slash of the key is percent-encoded, so the file has a single name and lies in no folder
 * `p`.
 */
const FILE = 'p%2Ffilm.orvan'

// The code is split off only if lower-case letters or underscores lead up to the colon. `Error:
// broken` starts with a capital, so it stays whole and gets the code `io`.
test.each([
  ['no_space: the disk is full', 'ENOSPC', 'the disk is full'],
  ['not_found:a.mp4', 'not_found', 'a.mp4'],
  ['Error: broken', 'io', 'Error: broken'],
])('the refusal "%s" has the code %s', (text, code, message) => {
  expect(new ShellError(text)).toMatchObject({ code, message })
})

describe('downloads', () => {
  async function running(fields: Partial<DownloadRecord> = {}) {
    const shell = await openMacos((command) => command === 'download_start')
    const { host, platform, create } = shell
    await create(fields)
    const stop = new AbortController()
    // Not awaited here, since the run ends only with an event that a test plays later.
    const ended = platform.downloader.run({ key, url: 'u', requestedAt: 1, wifiOnly: false }, stop.signal, () => {})
    // Events wait for this call: emitted before the start, they would meet no running transfer.
    await vi.waitFor(() => expect(host.callsOf('download_start')).toHaveLength(1))
    const play = (...events: object[]) => {
      for (const event of events) host.emit('download://event', { key, ...event })
      // The end of the run, which a test can await or expect to reject.
      return ended
    }
    return { ...shell, stop, play, job: host.callsOf('download_start')[0]?.job }
  }

  // Two whole parts of 64 MiB make the 128 MiB.
  const resumed = { sha256: 'abc', parts: 2, bytesDone: 128 * MIB }
  const lost = { kind: 'failed', reason: 'connection reset' }

  test('only a resumed transfer names the digest that its bytes belong to', async () => {
    // The digest goes out in quotes, the form of an entity tag in an `If-Range` header.
    expect((await running(resumed)).job).toMatchObject({ offset: 128 * MIB, if_range: '"abc"' })
    // A digest without stored bytes has nothing to continue, so the transfer starts at 0 and names
    // none.
    expect((await running({ sha256: 'abc' })).job).toMatchObject({ offset: 0, if_range: null })
  })

  // Of 200 MiB stored, three whole parts count, which is 192 MiB; the other 8 are not recorded.
  // After `restarted` the two earlier parts no longer count. The full disk is recognised in the
  // text whatever its capitals.
  test.each([
    ['keeps what it had', [lost], { reason: 'network', parts: 2 }],
    ['keeps what came since', [{ kind: 'progress', stored: 200 * MIB }, lost], { parts: 3, bytesDone: 192 * MIB }],
    ['keeps nothing after a restart', [{ kind: 'restarted' }, lost], { parts: 0, bytesDone: 0 }],
    ['tells a full disk', [{ kind: 'failed', reason: 'No Space left' }], { reason: 'no_space' }],
  ])('a failed transfer %s', async (_, events, stored) => {
    const { play, downloads } = await running(resumed)
    await play(...events)
    expect(await downloads.get(key)).toMatchObject({ state: 'paused', ...stored })
  })

  test('a restart is remembered even when the address then turns out to be gone', async () => {
    const { play, downloads } = await running(resumed)
    // The 403 makes the run reject instead of ending it as paused. The reset must reach the record
    // all the same, or the next start would resume after bytes that are no longer there.
    await expect(play({ kind: 'restarted' }, { ...lost, status: 403 })).rejects.toMatchObject({ name: 'UrlGoneError' })
    expect(await downloads.get(key)).toMatchObject({ bytesDone: 0 })
  })

  test.each([
    ['unmounted', 'network'],
    ['ENOSPC', 'no_space'],
  ])('a start refused with %s leaves the download paused', async (code, reason) => {
    const { host, platform, create, downloads } = await openMacos()
    await create(resumed)
    host.refuse('download_start', code)
    const job = { key, url: 'u', requestedAt: 1, wifiOnly: false }
    // Unlike a connection lost on the way, a refused start rejects with the shell's code, yet the
    // record is paused too and keeps its two parts.
    await expect(platform.downloader.run(job, new AbortController().signal, () => {})).rejects.toMatchObject({ code })
    expect(await downloads.get(key)).toMatchObject({ state: 'paused', reason, parts: 2 })
  })

  test.each([
    ['was made anew', { createdAt: 1, state: 'waiting' }],
    ['the user has paused', { state: 'paused', reason: 'user' }],
  ] as const)('a lost connection does not overrule a record that %s meanwhile', async (_, fields) => {
    const { play, downloads } = await running()
    // Changes the record while the transfer is still open, so the loss that follows meets one that
    // is no longer its own to pause: another `createdAt` in the first row, a pause by the user in
    // the second.
    await downloads.update(key, (stored) => stored && { ...stored, ...fields })
    await play(lost)
    expect(await downloads.get(key)).toMatchObject(fields)
  })

  test('a pause has the reason of the abort', async () => {
    const { play, stop, host } = await running()
    stop.abort('network')
    // The reason given to `abort` ends up in the record, and 70 MiB stored come down to one whole
    // part of 64.
    expect(await play({ kind: 'paused', stored: 70 * MIB })).toMatchObject({ reason: 'network', bytesDone: 64 * MIB })
    expect(host.callsOf('download_pause')).toEqual([{ key }])
  })

  test.each([
    ['film', 'ready', [FILE]],
    ['flim', 'failed', []],
  ])('a finished file that holds "%s" is %s', async (content, state, kept) => {
    // Both rows expect the digest of `film`. `flim` is just as long, so its size cannot give it
    // away, and the file that fails is deleted from the drive.
    const { play, host } = await running({ sha256: sha256Of(Buffer.from('film')) })
    host.drive.replace(FILE, Buffer.from(content))
    expect(await play({ kind: 'done', stored: 4 })).toMatchObject({ state })
    expect(host.drive.paths).toEqual(kept)
  })

  test("of the shell's transfers those without a record are cancelled", async () => {
    const { host, platform, create } = await openMacos()
    const { createdAt } = await create()
    for (const each of [key, 'orphan']) {
      // The shell knows both transfers, but only `key` has a record. `resume` must hand back that
      // one, with `createdAt` as its `requestedAt`, and cancel the other.
      await host.bridge.invoke('download_start', { job: { key: each, url: 'none:', location: 'internal', offset: 0 } })
    }
    expect(await platform.downloader.resume?.()).toMatchObject([{ key, url: 'none:', requestedAt: createdAt }])
    expect(host.callsOf('download_cancel')).toEqual([{ key: 'orphan' }])
  })
})

test('bytes may come as numbers, and a file that is not there has no address', async () => {
  const { host, adapter } = await openMacos()
  // The host now answers bytes as an array of numbers, and the text read back has to be the same.
  host.habits.bytesAsNumbers = true
  expect(await adapter.url?.(key)).toBeUndefined()
  await adapter.parts.write(key, 0, new Blob(['film']))
  expect(await textOf((await adapter.parts.read(key, 0)) as Blob)).toBe('film')
  expect(await adapter.url?.(key)).toContain('orvan')
})

test('a location can be added and forgotten, and the question for one cancelled', async () => {
  const { host, platform } = await openMacos()
  // Nothing waits in `additions` yet, which stands for a question that was cancelled.
  expect(await platform.addLocation()).toBeUndefined()
  host.additions.push(new Drive('disk', 'Disk'))
  expect(await (await platform.addLocation())?.free()).toEqual({ free: 64e9, total: 64e9 })
  await platform.forgetLocation('disk')
  expect(await platform.storage()).toMatchObject([{ id: 'internal', mounted: true }])
})

test.each([
  [true, ['update_download', 'update_apply']],
  [false, ['open_url']],
])('only the update that was just checked is applied (in place: %s)', async (inPlace, commands) => {
  const { host, platform } = await openMacos()
  host.offerUpdate('2.0.0', inPlace)
  const { url = '' } = (await platform.updater.check()) ?? {}
  expect(url.endsWith('.dmg')).toBe(!inPlace)
  // Drops the calls of the check, so that the last line sees only those of `apply`. It also shows
  // that the refused address sent no command at all.
  host.calls.length = 0
  await expect(platform.updater.apply('https://elsewhere.test/app')).rejects.toThrow('no verified candidate')
  await platform.updater.apply(url)
  expect(host.calls.map(({ name }) => name)).toEqual(commands)
})
