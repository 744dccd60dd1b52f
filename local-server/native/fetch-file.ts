/*
 * Streams a URL into a file on a drive and reports each chunk once it is written. Refused
 * statuses, network errors and aborts come back as `failure` rather than as a rejection, so
 * callers can read `stored` either way.
 */
import type { Drive } from './drive.ts'

export interface FileOrder {
  url: string
  drive: Drive
  name: string
  offset: number
  ifRange?: string | undefined
  signal: AbortSignal
  onRestart?(): void
  onProgress(stored: number, size: number): void
}

export interface Fetched {
  stored: number
  size: number
  contentType: string
  /** Why it did not reach the end. */
  failure?: { text: string; status?: number }
}

/** The shells' own download: from the offset where the file and the server allow it, else from the start. */
export async function fetchFile(order: FileOrder): Promise<Fetched> {
  const { url, drive, name, offset, ifRange, signal } = order
  const fetched: Fetched = { stored: offset, size: 0, contentType: '' }
  try {
    // With offset 1000 but only 400 bytes on the drive, no range is asked for.
    const resumes = offset > 0 && (drive.read(name)?.length ?? 0) >= offset
    const headers = resumes ? { Range: `bytes=${offset}-`, ...(ifRange && { 'If-Range': ifRange }) } : undefined
    const answer = await fetch(url, { headers, signal })
    const { status } = answer
    if (!answer.ok) return { ...fetched, failure: { text: `HTTP ${status}`, status } }
    // Any success but a 206 brings the whole file, so the count returns to 0 before the truncation
    // drops the old bytes.
    if (status !== 206 && offset > 0) {
      fetched.stored = 0
      order.onRestart?.()
    }
    drive.truncate(name, fetched.stored)
    // Content-Length covers this answer alone: 500 after a resume at 1000 makes 1500.
    fetched.size = fetched.stored + Number(answer.headers.get('Content-Length'))
    fetched.contentType = answer.headers.get('Content-Type') ?? ''
    for await (const chunk of answer.body as unknown as AsyncIterable<Uint8Array>) {
      drive.writeAt(name, fetched.stored, chunk)
      fetched.stored += chunk.length
      order.onProgress(fetched.stored, fetched.size)
    }
    return fetched
  } catch (error) {
    return { ...fetched, failure: { text: (error as Error).message } }
  }
}
