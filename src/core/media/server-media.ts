import { connectivity } from '../app/connectivity.svelte.ts'
import { isForeignResponse, unreachableError } from '../app/server.ts'
import { DEFAULT_DEADLINE_MS, DeadlineError, type Rearm, withDeadline } from '../plain/deadline.ts'

/** The server may first have to convert what lies there. */
const CONVERTED_PATH = '/m/s/'
const CONVERTED_ANSWER_MS = 55_000

export interface ServerMediaOptions {
  headers?: HeadersInit
  credentials?: RequestCredentials | undefined
  signal?: AbortSignal
  /** For the answer, and again for each piece of it. */
  deadlineMs?: number
  /** Whether a silent server starts the check of the connection. */
  confirm?: boolean
}

/** An answer whose clock runs only while its reader waits for the network. */
function paced(
  answer: Response,
  source: ReadableStreamDefaultReader<Uint8Array<ArrayBuffer>>,
  rearm: Rearm,
  ms: number,
) {
  const body = new ReadableStream<Uint8Array<ArrayBuffer>>(
    {
      async pull(controller) {
        rearm(ms)
        const { done, value } = await source.read()
        rearm()
        if (done) controller.close()
        else controller.enqueue(value)
      },
      cancel: (reason) => source.cancel(reason),
    },
    { highWaterMark: 0 },
  )
  return new Response(body, { status: answer.status, statusText: answer.statusText, headers: answer.headers })
}

/** Reads a file of the server's media; answers of anything in between never reach `read`. */
export async function fetchServerMedia<T>(
  address: string,
  read: (answer: Response) => Promise<T> | T,
  { deadlineMs = DEFAULT_DEADLINE_MS, confirm = true, signal, ...init }: ServerMediaOptions = {},
): Promise<T> {
  const epoch = connectivity.recovered
  const converted = new URL(address, location.href).pathname.includes(CONVERTED_PATH)
  let source: ReadableStreamDefaultReader<Uint8Array<ArrayBuffer>> | undefined
  try {
    return await withDeadline(
      async (own, rearm) => {
        const answer = await fetch(address, { ...init, redirect: 'manual', signal: own })
        if (isForeignResponse(answer)) {
          void answer.body?.cancel()
          throw unreachableError()
        }
        if (!answer.body) return read(answer)
        rearm()
        source = answer.body.getReader()
        return read(paced(answer, source, rearm, deadlineMs))
      },
      converted ? CONVERTED_ANSWER_MS : deadlineMs,
      signal,
    )
  } catch (error) {
    const lost = error instanceof DeadlineError || error instanceof TypeError
    if (confirm && lost && !signal?.aborted) void connectivity.confirmLoss(epoch)
    throw error
  } finally {
    void source?.cancel().catch(() => {})
  }
}

/** The status of a media address, 0 when the server gave none; it also finds out whether the server is lost. */
export const probeMediaStatus = (address: string, credentials?: RequestCredentials): Promise<number> =>
  fetchServerMedia(address, ({ status }) => status, { headers: { Range: 'bytes=0-0' }, credentials }).catch(() => 0)

/** By its byte-order mark, else by the charset that the answer names. */
async function textOf(answer: Response): Promise<string> {
  const bytes = new Uint8Array(await answer.arrayBuffer())
  const marks = { 'utf-8': [0xef, 0xbb, 0xbf], 'utf-16le': [0xff, 0xfe], 'utf-16be': [0xfe, 0xff] }
  const marked = Object.entries(marks).find(([, mark]) => mark.every((byte, i) => bytes[i] === byte))?.[0]
  const named = /charset="?([^\s;"]+)/i.exec(answer.headers.get('Content-Type') ?? '')?.[1]
  try {
    return new TextDecoder(marked ?? named).decode(bytes)
  } catch {
    // A charset that nobody knows.
    return new TextDecoder().decode(bytes)
  }
}

export const fetchServerText = (
  address: string,
  signal?: AbortSignal,
  options?: Pick<ServerMediaOptions, 'credentials' | 'confirm'>,
): Promise<string> =>
  fetchServerMedia(
    address,
    (answer) => {
      if (!answer.ok) throw new Error(`HTTP ${answer.status}`)
      return textOf(answer)
    },
    { ...options, signal },
  )
