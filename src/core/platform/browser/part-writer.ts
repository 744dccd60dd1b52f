import type { Bytes } from '../storage/bytes.ts'
import type { PartWriter } from '../storage/contract.ts'
import { ignore, isNamed } from '../storage/errors.ts'

/** Every write has its price, and a much larger one costs the browser fresh memory each time. */
const BATCH = 524_288

/** A disk that fills up before the quota is reached is no `QuotaExceededError` to Chromium; each store has its word. */
export function fullWhen(name: string) {
  return (error: unknown): never => {
    throw isNamed(error, name) ? new DOMException((error as Error).message, 'QuotaExceededError') : error
  }
}

/** Writes a file in batches; one fills while the disk takes the other. */
export async function partWriter(file: FileSystemFileHandle): Promise<PartWriter> {
  const stream = await file.createWritable()
  let [batch, spare] = [new Uint8Array(BATCH), new Uint8Array(BATCH)]
  let filled = 0
  let writing = Promise.resolve()

  async function flush(): Promise<void> {
    await writing
    writing = stream.write(batch.subarray(0, filled)).catch(fullWhen('NotReadableError'))
    // Thrown by whoever awaits it next.
    writing.catch(ignore)
    ;[batch, spare, filled] = [spare, batch, 0]
  }

  return {
    async add(chunk) {
      for (let at = 0; at < chunk.length; ) {
        const piece = chunk.subarray(at, at + BATCH - filled)
        batch.set(piece, filled)
        filled += piece.length
        at += piece.length
        if (filled === BATCH) await flush()
      }
    },
    async end() {
      await flush()
      await writing
      await stream.close()
    },
    abort: () => stream.abort().catch(ignore),
  }
}

/** What the page's type library does not know of a worker. The oldest engines answer promises, save for `write`. */
interface SyncAccess {
  write(bytes: Bytes, place: { at: number }): number
  truncate(size: number): void | Promise<void>
  flush(): void | Promise<void>
  close(): void | Promise<void>
}

export const canWriteDirectly = () => 'createSyncAccessHandle' in FileSystemFileHandle.prototype

/** Writes a file as the bytes come, which browsers allow in a worker only. */
export async function directWriter(file: FileSystemFileHandle): Promise<PartWriter> {
  const access = await (file as unknown as { createSyncAccessHandle(): Promise<SyncAccess> }).createSyncAccessHandle()
  // A worker that was ended in the middle of this part has left its beginning.
  await access.truncate(0)
  let size = 0
  /** Fails when the site's data were cleared meanwhile: Chromium never comes back from closing a file that is gone. */
  const checkThere = () => file.getFile()
  return {
    async add(chunk) {
      for (let at = 0; at < chunk.length; ) {
        const rest = chunk.subarray(at)
        const written = access.write(rest, { at: size })
        // A full disk may take nothing without a complaint, and a full private window answers the number of its error.
        if (written === 0 || written > rest.length) {
          await checkThere()
          throw new DOMException('nothing was written', 'QuotaExceededError')
        }
        size += written
        at += written
      }
    },
    async end() {
      await access.flush()
      await checkThere()
      await access.close()
    },
    async abort() {
      try {
        await access.truncate(0)
        await checkThere()
        await access.close()
      } catch {
        // It has ended already, or is gone.
      }
    },
  }
}
