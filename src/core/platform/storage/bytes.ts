import { ignore } from './errors.ts'
import type { Sha256 } from './sha256.ts'

export type Bytes = Uint8Array<ArrayBuffer>

// Through a response, because old engines have neither `Blob.arrayBuffer` nor `Blob.text`.
export const bytesOf = async (blob: Blob): Promise<Bytes> => new Uint8Array(await new Response(blob).arrayBuffer())
export const textOf = (blob: Blob): Promise<string> => new Response(blob).text()

/** A few milliseconds of hashing. */
const SLICE = 524_288
const READ_AT_ONCE = 8 * SLICE

let sincePause = 0

/** Not a timer: those of a hidden page wait a second and more. */
const nextTask = () =>
  new Promise<void>((resolve) => {
    const { port1, port2 } = new MessageChannel()
    port1.onmessage = () => {
      port1.close()
      resolve()
    }
    port2.postMessage(0)
  })

/** Hashes in slices, and lets the page answer its user in between. */
export async function feed(hasher: Sha256, bytes: Uint8Array): Promise<void> {
  for (let at = 0; at < bytes.length; at += SLICE) {
    const slice = bytes.subarray(at, at + SLICE)
    hasher.update(slice)
    sincePause += slice.length
    if (sincePause < SLICE) continue
    sincePause = 0
    await nextTask()
  }
}

export async function feedBlob(hasher: Sha256, blob: Blob): Promise<void> {
  for (let at = 0; at < blob.size; at += READ_AT_ONCE) {
    await feed(hasher, await bytesOf(blob.slice(at, at + READ_AT_ONCE)))
  }
}

export interface ChunkReader {
  /** A chunk is good until the next call; nothing at the end. */
  next(): Promise<Bytes | undefined>
  cancel(): void
}

/** Reads into one buffer again and again where the engine can: fresh memory for each chunk costs more than its hash. */
export function readChunks(body: ReadableStream<Bytes>): ChunkReader {
  const through = (reader: ReadableStreamGenericReader, read: () => Promise<ReadableStreamReadResult<Bytes>>) => ({
    next: () => read().then(({ done, value }) => (done ? undefined : value)),
    cancel: () => void reader.cancel().catch(ignore),
  })
  try {
    const reader = body.getReader({ mode: 'byob' })
    let buffer = new ArrayBuffer(SLICE)
    return through(reader, async () => {
      const result = await reader.read(new Uint8Array(buffer))
      if (result.value) buffer = result.value.buffer
      return result
    })
  } catch {
    const reader = body.getReader()
    return through(reader, () => reader.read())
  }
}

/** Takes `count` bytes from the front of the list, splitting a chunk where needed. */
export function takeBytes(chunks: Bytes[], count: number): Bytes[] {
  const taken: Bytes[] = []
  for (let left = count; left > 0; ) {
    const chunk = chunks.shift()
    if (!chunk) break
    if (chunk.length > left) chunks.unshift(chunk.subarray(left))
    taken.push(chunk.subarray(0, left))
    left -= chunk.length
  }
  return taken
}
