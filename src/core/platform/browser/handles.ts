import { ignore, isNamed } from '../storage/errors.ts'

/** Nothing for an entry that is not there, or is a file where a directory was asked for, or the reverse. */
export async function unlessAbsent<T>(read: () => Promise<T>): Promise<T | undefined> {
  try {
    return await read()
  } catch (error) {
    if (isNamed(error, 'NotFoundError', 'TypeMismatchError')) return
    throw error
  }
}

/** What the file held before stays until all of the new is written. */
export async function writeHandle(file: FileSystemFileHandle, bytes: Blob): Promise<void> {
  const stream = await file.createWritable()
  try {
    await stream.write(bytes)
    await stream.close()
  } catch (error) {
    await stream.abort().catch(ignore)
    throw error
  }
}

export const writeFile = async (directory: FileSystemDirectoryHandle, name: string, bytes: Blob): Promise<void> =>
  writeHandle(await directory.getFileHandle(name, { create: true }), bytes)
