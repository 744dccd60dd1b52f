import { setTimeout as sleep } from 'node:timers/promises'
import type { Pieces } from './pieces.ts'

/** What a test makes of the way to the player. */
export interface Line {
  /** Shared by everything that is loaded at the same time; as fast as possible when absent. */
  bits_per_s?: number
  /** How long a converted segment lets the player wait that did not ask for the one before. */
  transcode_wait_ms?: number
  /** A share of each file from 0 to 1 at which it stops for good. */
  ends_at?: number
  /** The connection stays open and silent there instead of breaking. */
  silent?: boolean
}

const CHUNK = 32_768

/** Lets bytes through no faster than the line is. */
export function createGate() {
  let free = 0
  return async (bytes: number, { bits_per_s }: Line): Promise<void> => {
    if (!bits_per_s) return
    free = Math.max(free, performance.now()) + (bytes * 8000) / bits_per_s
    await sleep(free - performance.now())
  }
}

/** The bytes that a `Range` header asks for; nothing when it asks for none that exist. */
export function rangeOf(header: string, size: number): [number, number] | undefined {
  const [, first = '', last = ''] = /^bytes=(\d*)-(\d*)$/.exec(header) ?? []
  const from = first ? Number(first) : size - Number(last)
  const to = first && last ? Math.min(Number(last) + 1, size) : size
  return from < to && from < size ? [Math.max(0, from), to] : undefined
}

export interface Sending {
  type: string
  /** Changes when the file does. */
  tag: string
  isLive?: boolean | undefined
  line: Line
  gate: ReturnType<typeof createGate>
  /** Whether the address is still good, asked before each piece. */
  isValid: () => boolean
  /** Breaks the connection. */
  cut: () => void
}

/** Answers with a file or a part of it, as media elements ask for it. */
export function sendPieces(
  file: Pieces,
  { headers }: Request,
  { type, tag, isLive, line, gate, isValid, cut }: Sending,
): Response {
  const { size } = file
  const etag = `"${tag}"`
  const wanted = isLive ? null : headers.get('Range')
  const isPart = wanted !== null && /^bytes=\d*-\d*$/.test(wanted) && (headers.get('If-Range') ?? etag) === etag
  const range = isPart ? rangeOf(wanted, size) : ([0, size] as const)
  const common = { 'Accept-Ranges': isLive ? 'none' : 'bytes', 'Cache-Control': 'no-store', ETag: etag }
  if (!range) {
    return new Response(null, { status: 416, headers: { ...common, 'Content-Range': `bytes */${size}` } })
  }

  const [from, to] = range
  const stop = line.ends_at === undefined ? to : Math.min(to, Math.max(from, Math.floor(line.ends_at * size)))
  async function* send(): AsyncGenerator<Uint8Array> {
    for (const piece of file.read(from, stop)) {
      for (let at = 0; at < piece.length; at += CHUNK) {
        const chunk = piece.subarray(at, at + CHUNK)
        await gate(chunk.length, line)
        if (!isValid()) return cut()
        yield chunk
      }
    }
    if (stop === to) return
    if (line.silent) await new Promise(() => {})
    cut()
  }
  return new Response(streamOf(send()), {
    status: isPart ? 206 : 200,
    headers: {
      ...common,
      'Content-Type': type,
      'Content-Length': `${to - from}`,
      ...(isPart && { 'Content-Range': `bytes ${from}-${to - 1}/${size}` }),
    },
  })
}

/** Has a page of another origin, which every app is, save the file instead of giving way to it. */
export function toSaveAs(name: string): string {
  // An apostrophe would end the name of the character set.
  const encoded = encodeURIComponent(name).replace(/['()*]/g, (sign) => `%${sign.charCodeAt(0).toString(16)}`)
  return `attachment; filename*=UTF-8''${encoded}`
}

/** Reads on only when the other side has taken what it got. */
function streamOf(chunks: AsyncGenerator<Uint8Array>): ReadableStream<Uint8Array> {
  return new ReadableStream(
    {
      async pull(controller) {
        const { done, value } = await chunks.next()
        if (done) controller.close()
        else controller.enqueue(value)
      },
      cancel: () => void chunks.return(undefined),
    },
    { highWaterMark: 0 },
  )
}
