import type { Bytes } from './bytes.ts'
import { ignore } from './errors.ts'
import { sha256Hex } from './sha256.ts'

export const someBytes = (size: number, seed = 1): Bytes =>
  Uint8Array.from({ length: size }, (_, at) => (at * 31 + (at >> 8) + seed) % 251)

export interface Serving {
  /** The byte of the file before which the line breaks, or waits for `until`. */
  stopAt?: number
  until?: Promise<unknown>
  /** Always sends the whole file. */
  whole?: boolean
  headers?: Record<string, string>
}

/** Answers a request for a prepared file as the server does, in chunks that fit no part. */
export function serveFile(file: Bytes, init: RequestInit | undefined, { stopAt, until, whole, headers }: Serving = {}) {
  const from = whole ? 0 : Number(/\d+/.exec(new Headers(init?.headers).get('Range') ?? '')?.[0] ?? 0)
  let at = from
  const body = new ReadableStream<Bytes>(
    {
      async pull(controller) {
        if (at === stopAt) await (until ?? Promise.reject(new TypeError('network error')))
        if (at === file.length) return controller.close()
        const end = Math.min(at + 100, file.length, stopAt && stopAt > at ? stopAt : file.length)
        controller.enqueue(file.slice(at, end))
        at = end
      },
    },
    { highWaterMark: 0 },
  )
  return new Response(body, {
    status: from ? 206 : 200,
    headers: {
      ETag: `"${sha256Hex(file)}"`,
      'Content-Type': 'video/webm',
      'Content-Length': `${file.length - from}`,
      ...(from && { 'Content-Range': `bytes ${from}-${file.length - 1}/${file.length}` }),
      ...headers,
    },
  })
}

/** Leaves the origin as if it had never kept a download. */
export async function wipeStorage(): Promise<void> {
  await new Promise((resolve) => {
    indexedDB.deleteDatabase('orvan-offline').onsuccess = resolve
  })
  const root = await navigator.storage.getDirectory()
  for await (const name of root.keys()) await root.removeEntry(name, { recursive: true }).catch(ignore)
  await caches.delete('orvan-offline-parts')
}
