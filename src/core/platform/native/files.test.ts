/*
 * Runs the same file tests against the Android and macOS shells, each opened with a host whose
 * drives, folder picks and recorded calls the tests can set and inspect. They cover parts in the
 * app's own storage, files in a picked folder, and adoption, which copies from the second into the
 * first.
 */
import { describe, expect, test, vi } from 'vitest'
import { sha256Of } from '../../../../local-server/native/drive.ts'
import { bytesOf, textOf } from '../storage/bytes.ts'
import type { PickedFolder } from '../storage/contract.ts'
import { readRange } from '../storage/folder.ts'
import { someBytes } from '../storage/testing.ts'
import { MIB, openAndroid, openMacos } from './testing.ts'

/**
 * Passes undefined through, so a missing part fails the comparison instead of breaking the hash.
 */
const digestOf = async (blob: Blob | undefined) => blob && sha256Of(await bytesOf(blob))
const big = someBytes(9 * MIB)

describe.each([
  ['Android', openAndroid],
  ['macOS', openMacos],
])('files in the %s shell', (_, open) => {
  async function withFolder() {
    const shell = await open()
    return { ...shell, folder: (await shell.adapter.files?.pick('readwrite')) as PickedFolder }
  }

  test('a part larger than one call is written at its offset and read back whole', async () => {
    const { adapter, host } = await open()
    await adapter.parts.write('a/b', 1, new Blob([big]))
    // Part 1 starts one part size in, at 64 MiB, so 9 MiB written there make a file of 73 MiB. The
    // slash in the name is encoded and makes no folder.
    expect(host.drive.read('a%2Fb.orvan')?.length).toBe(73 * MIB)
    expect(await digestOf(await adapter.parts.read('a/b', 1))).toBe(sha256Of(big))
    expect(await adapter.parts.read('a/b', 2)).toBeUndefined()
    // Removal goes by file and not by part, so part 0 is gone as well.
    await adapter.parts.remove('a/b')
    expect(await adapter.parts.read('a/b', 0)).toBeUndefined()
  })

  test('a full drive is told apart from an unplugged one, and neither looks like a missing part', async () => {
    const { adapter, host } = await open()
    // Room for two bytes, one fewer than the three about to be written.
    host.drive.total = 2
    await expect(adapter.parts.write('f', 0, new Blob(['abc']))).rejects.toMatchObject({ code: 'ENOSPC' })
    host.drive.mounted = false
    await expect(adapter.parts.read('f', 0)).rejects.toMatchObject({ code: 'unmounted' })
  })

  test('a file in a picked folder is replaced as a whole, also by an empty one', async () => {
    const { folder } = await withFolder()
    await folder.write('Films/a.mp4', new Blob([big]))
    expect(await digestOf(await readRange(folder, 'Films/a.mp4', 0, big.length))).toBe(sha256Of(big))
    // writeInSlices still makes one call for an empty block, and that call is what replaces the
    // old 9 MiB.
    await folder.write('Films/a.mp4', new Blob([]))
    await folder.rename?.('Films/a.mp4', 'Films/b.mp4')
    expect([await folder.stat('Films/b.mp4'), await folder.stat('Films/a.mp4')]).toEqual([{ size: 0 }, undefined])
    expect(await folder.read('Films/a.mp4')).toBeUndefined()
    // A lone dot is the one path that confined hands to list unchecked; it stands for the folder
    // itself.
    expect(await folder.list('.')).toEqual([{ name: 'Films', kind: 'directory' }])
  })

  test('a path that could leave the folder never reaches the shell', async () => {
    const { folder, adapter, host } = await withFolder()
    // Opening the shell and picking the folder have made calls of their own, which must not count
    // below.
    host.calls.length = 0
    for (const path of ['', '/etc/passwd', 'a/../../b', 'a/./b']) {
      // All calls are started together and each gets its expectation at once in map, so none is
      // left as an unhandled rejection while an earlier one is awaited. Rename is tried with the
      // bad path on either side, as both ends are checked.
      for (const refused of [
        folder.stat(path),
        folder.list(path),
        folder.read(path),
        folder.remove(path),
        folder.write(path, new Blob([])),
        folder.rename?.('a', path),
        folder.rename?.(path, 'a'),
        adapter.adopt?.('f', { files: folder, path }, ''),
      ].map((call) => expect(call).rejects.toThrow('path outside the folder'))) {
        await refused
      }
    }
    expect(host.calls).toEqual([])
  })

  test('a cancelled picker is no failure', async () => {
    const { adapter, host } = await open()
    // Queues an answer without a folder for the next pick.
    host.picks.push(undefined)
    expect(await adapter.files?.pick('read')).toBeUndefined()
  })

  test('the shell adopts a file that has its digest, and names the digest of one that has not', async () => {
    const { folder, adapter, host } = await withFolder()
    const sha256 = sha256Of(Buffer.from('film'))
    // The stick is the drive behind the picked folder, so the file appears there without passing
    // through the page.
    host.stick.replace('a.mp4', Buffer.from('film'))
    const source = { files: folder, path: 'a.mp4' }
    // The error carries the digest that was found, so a caller can tell a different file from a
    // missing one.
    await expect(adapter.adopt?.('f', source, 'other')).rejects.toMatchObject({ name: 'AdoptError', actual: sha256 })
    await expect(adapter.adopt?.('f', { ...source, path: 'gone' }, sha256)).rejects.toMatchObject({ actual: '' })

    const onProgress = vi.fn()
    await adapter.adopt?.('f', source, sha256, onProgress)
    // The four bytes of "film" are all copied by the last report.
    expect(onProgress).toHaveBeenLastCalledWith({ bytes: 4, size: 4 })
    // A folder of no shell is copied through the page.
    await adapter.adopt?.('g', { ...source, files: { ...folder, id: undefined, token: undefined } }, sha256)
    // Both ways of copying must leave the same content in part 0.
    for (const file of ['f', 'g']) expect(await textOf((await adapter.parts.read(file, 0)) as Blob)).toBe('film')
  })
})
