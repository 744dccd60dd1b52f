import { createHash } from 'node:crypto'
import type { FolderEntry } from '#core/platform/storage/contract.ts'
import { HostRefusal } from './host.ts'

export const sha256Of = (bytes: Uint8Array): string => createHash('sha256').update(bytes).digest('hex')

/** A storage location or a folder that can be picked, held in memory. */
export class Drive {
  readonly id: string
  readonly name: string
  total = 64e9
  /** False while it is unplugged. */
  mounted = true
  maxFileSize: number | undefined
  /** Room is made in doubling steps, or every chunk of a transfer would copy the whole file. */
  readonly #files = new Map<string, { room: Buffer; size: number }>()

  constructor(id: string, name: string) {
    this.id = id
    this.name = name
  }

  get paths(): string[] {
    return [...this.#files.keys()]
  }

  get free(): number {
    return Math.max(0, this.total - [...this.#files.values()].reduce((sum, { size }) => sum + size, 0))
  }

  read(path: string, offset = 0, length = Number.POSITIVE_INFINITY): Buffer | undefined {
    const file = this.#files.get(this.#checked(path))
    return file?.room.subarray(Math.min(offset, file.size), Math.min(offset + length, file.size))
  }

  writeAt(path: string, offset: number, bytes: Uint8Array): void {
    const file = this.#files.get(this.#checked(path)) ?? { room: Buffer.alloc(0), size: 0 }
    const size = Math.max(file.size, offset + bytes.length)
    if (size - file.size > this.free) throw new HostRefusal('ENOSPC', 'no space left on the drive')
    const room = size > file.room.length ? Buffer.concat([file.room], Math.max(size, 2 * file.room.length)) : file.room
    room.fill(0, file.size, Math.max(file.size, offset)).set(bytes, offset)
    this.#files.set(path, { room, size })
  }

  replace(path: string, bytes: Uint8Array): void {
    this.remove(path)
    this.writeAt(path, 0, bytes)
  }

  truncate(path: string, size: number): void {
    const file = this.#files.get(this.#checked(path))
    if (file) file.size = Math.min(file.size, size)
  }

  remove(path: string): void {
    this.#files.delete(this.#checked(path))
  }

  rename(from: string, to: string): void {
    const file = this.#files.get(this.#checked(from))
    if (!file) throw new HostRefusal('not_found', from)
    this.#files.delete(from)
    this.#files.set(this.#checked(to), file)
  }

  list(path: string): FolderEntry[] {
    const prefix = this.#checked(path) === '.' ? '' : `${path}/`
    const entries = new Map<string, FolderEntry>()
    for (const each of this.paths.filter((each) => each.startsWith(prefix))) {
      const [name = '', below] = each.slice(prefix.length).split('/')
      entries.set(name, { name, kind: below === undefined ? 'file' : 'directory' })
    }
    return [...entries.values()]
  }

  #checked(path: string): string {
    if (!this.mounted) throw new HostRefusal('unmounted', `${this.name} is not there`)
    if (path.split('/').includes('..')) throw new HostRefusal('path', 'outside the folder')
    return path
  }
}

export function driveOf(drives: Drive[], id: string): Drive {
  const drive = drives.find((each) => each.id === id)
  if (!drive) throw new HostRefusal('unmounted', `no drive ${id}`)
  return drive
}

/** The folder picker's side: it hands out the stick, unless a test has prepared other choices. */
export function createPicker() {
  const stick = new Drive('stick', 'USB stick')
  const granted: Drive[] = []
  /** Nothing in the list is a cancel. */
  const picks: (Drive | undefined)[] = []
  return {
    stick,
    picks,
    pick(): Drive | undefined {
      const picked = picks.length > 0 ? picks.shift() : stick
      if (picked) granted.unshift(picked)
      return picked
    },
    folder: (id: string) => driveOf(granted, id),
  }
}

/** Copies a file when it has the digest; answers the one that it has, which is empty for no file. */
export function adoptFile(
  [folder, path]: [Drive, string],
  [location, name]: [Drive, string],
  sha256: string,
  onProgress: (progress: { bytes: number; size: number }) => void,
): string {
  const bytes = folder.read(path)
  if (!bytes) return ''
  const size = bytes.length
  onProgress({ bytes: 0, size })
  const found = sha256Of(bytes)
  if (found === sha256) location.replace(name, bytes)
  onProgress({ bytes: size, size })
  return found
}
