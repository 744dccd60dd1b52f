/*
 * Gives a directory chosen by the user the interface of a picked folder, with paths relative to
 * its root. Paths are split into segments, and `walk` follows them handle by handle. Reading,
 * listing and removing treat an absent entry as nothing, while writing creates the directories on
 * its way.
 */
import type { FolderEntry, FolderPicker, PickedFolder } from '../storage/contract.ts'
import { ignore, isNamed } from '../storage/errors.ts'
import { segmentsOf } from '../storage/folder.ts'
import { unlessAbsent, writeFile } from './handles.ts'

type Directory = FileSystemDirectoryHandle
type ShowPicker = (options: { mode: 'read' | 'readwrite' }) => Promise<Directory>

export function pickedFolder(root: Directory): PickedFolder {
  // Without `create`, a missing directory rejects, and the callers turn that into undefined
  // through `unlessAbsent`. No segments give the root itself.
  async function walk(segments: string[], create = false): Promise<Directory> {
    let directory = root
    for (const name of segments) directory = await directory.getDirectoryHandle(name, { create })
    return directory
  }

  // Splits off the last segment as the entry's name: `a/b/c.mp3` walks to `a/b` and returns
  // `c.mp3`. The path needs at least one segment, which the cast takes for granted.
  async function locate(path: string, create = false) {
    const segments = segmentsOf(path)
    const name = segments.pop() as string
    return { directory: await walk(segments, create), name }
  }

  const fileAt = (path: string) =>
    unlessAbsent(async () => {
      const { directory, name } = await locate(path)
      return (await directory.getFileHandle(name)).getFile()
    })

  const remove = (path: string) =>
    unlessAbsent(async () => {
      const { directory, name } = await locate(path)
      await directory.removeEntry(name)
    })

  return {
    name: root.name,
    handle: root,
    async stat(path) {
      const file = await fileAt(path)
      // An empty file is still an object, so it gives a size of 0, and only an absent one gives
      // undefined.
      return file && { size: file.size }
    },
    async list(path) {
      // The root is written as `.` and needs no walk. A directory that is absent lists as empty.
      const directory = await unlessAbsent(() => walk(path === '.' ? [] : segmentsOf(path)))
      const entries: FolderEntry[] = []
      for await (const { name, kind } of directory?.values() ?? []) entries.push({ name, kind })
      return entries
    },
    // Offset 10 and length 5 give the bytes from 10 up to 15. The length is compared with
    // undefined because 0 is a valid length and must not read to the end.
    read: async (path, offset = 0, length) =>
      (await fileAt(path))?.slice(offset, length === undefined ? undefined : offset + length),
    async write(path, bytes) {
      // Asked before the write, because afterwards a file made by the write looks like one that
      // was there before.
      const isNew = !(await fileAt(path))
      const { directory, name } = await locate(path, true)
      try {
        await writeFile(directory, name, bytes)
      } catch (error) {
        // The browser made an empty file, which the next export would take for one of the user's.
        if (isNew && (await fileAt(path).catch(ignore))) await remove(path).catch(ignore)
        throw error
      }
    },
    remove,
  }
}

/** Nothing in a browser without a directory picker. */
export function folderPicker(): FolderPicker | undefined {
  const page = window as { showDirectoryPicker?: ShowPicker }
  if (!page.showDirectoryPicker) return
  return {
    async pick(mode) {
      try {
        const root = await page.showDirectoryPicker?.({ mode })
        return root && pickedFolder(root)
      } catch (error) {
        // The user closed the picker, which counts as no choice; other errors go to the caller.
        if (isNamed(error, 'AbortError')) return
        throw error
      }
    },
  }
}
