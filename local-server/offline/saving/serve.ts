/*
 * Sends the saved files by token, and notes in the download's events how each request ended. A
 * request is first recorded as `started`, then checked by `refusalOf`, then answered through
 * `sendPieces`. `counted` wraps the body and reports the bytes at its end or break, which settles
 * the outcome and whether the file is done. The event object is changed in place all along, so the
 * audit shows a running transfer as `started`.
 */
import type { HttpBindings } from '@hono/node-server'
import { Hono } from 'hono'
import type { FileDownloadEvent } from '#offline/files/records.ts'
import { randomId } from '../../accounts/secrets.ts'
import { mayDownloadFiles } from '../../accounts/views.ts'
import { type Household, iso } from '../../household.ts'
import { createGate, type Line, sendPieces, toSaveAs } from '../../playback/serve.ts'
import { prepareFile } from '../files.ts'
import { type Download, type Downloads, fileName, type OneFile } from './downloads.ts'

/** Passes a body on, and tells at its end or break how many bytes the other side took. */
function counted(body: ReadableStream<Uint8Array>, length: number, ended: (bytes: number) => void) {
  const reader = body.getReader()
  let bytes = 0
  // A high water mark of 0 stops this stream from reading ahead. It pulls only on demand, so the
  // count stays close to what was really taken.
  return new ReadableStream<Uint8Array>(
    {
      async pull(controller) {
        const { value } = await reader.read()
        if (value) controller.enqueue(value)
        bytes += value?.length ?? 0
        // Goes on until the promised length is reached or the source ends early. Closing on the
        // last byte spares the reader one more pull, without which the end might not be reported.
        if (value && bytes < length) return
        ended(bytes)
        controller.close()
      },
      cancel() {
        ended(bytes)
        void reader.cancel()
      },
    },
    { highWaterMark: 0 },
  )
}

/** The files, at addresses that need no sign-in. Every request goes into the audit. */
export function serveFiles({ now, hub }: Household, downloads: Downloads, settings: { line: Line }): Hono {
  const gate = createGate()

  function refusalOf(download: Download, file: OneFile): [FileDownloadEvent['outcome'], number] | undefined {
    // The order decides the answer when several reasons hold: gone for good (410) comes before a
    // lost right (403), and that before not ready or failed (409). No result means the file may be
    // sent.
    if (download.removed || now() >= download.expires_at) return ['refused', 410]
    if (!downloads.isEnabled() || !mayDownloadFiles(download.account)) return ['revoked', 403]
    if (file.error || now() < download.ready_at) return ['unavailable', 409]
  }

  function served(download: Download, file: OneFile): void {
    file.served_at = now()
    hub.send(download.account.id, { type: 'file_download.entry_done', data: { download_id: download.id } })
  }

  return new Hono().get('/file/:token', ({ req, env, notFound }) => {
    const isAsked = ({ token }: OneFile) => token === req.param('token')
    const download = downloads.all.find(({ files }) => files.some(isAsked))
    const file = download?.files.find(isAsked)
    // A token that matches nothing belongs to no download, so there are no events to write to.
    if (!download || !file) return notFound()
    // Called without a real connection, the app has no socket; the address then falls back to the
    // local one. The pattern below strips the prefix of IPv4 addresses mapped into IPv6.
    const socket = (env as Partial<HttpBindings> | undefined)?.incoming?.socket
    const ip = socket?.remoteAddress?.replace(/^::ffff:/, '') ?? '127.0.0.1'
    const event: FileDownloadEvent = {
      id: randomId(),
      at: iso(now()),
      ip,
      user_agent: req.header('User-Agent'),
      range_start: 0,
      bytes: 0,
      outcome: 'started',
    }
    download.events.unshift(event)
    const refusal = refusalOf(download, file)
    if (refusal) {
      event.outcome = refusal[0]
      return new Response(null, { status: refusal[1] })
    }

    const isLive = download.kind === 'on_the_fly'
    const { content, type, sha256 } = prepareFile(file.entry, download.preset)
    const answer = sendPieces(content, req.raw, {
      type,
      tag: sha256,
      isLive,
      line: settings.line,
      gate,
      // Asks anew each time it is called, so a removal, an expiry or a withdrawn right counts
      // after the start as well.
      isValid: () => !refusalOf(download, file),
      cut: () => void socket?.destroy(),
    })
    const { body, status, headers } = answer
    if (!body || req.method === 'HEAD') {
      event.outcome = 'no_content'
      return answer
    }
    // Has to be read before the header is deleted for live conversions, as `counted` and `ended`
    // still need the length.
    const length = Number(headers.get('Content-Length'))
    // `bytes 500-999/1000` gives 500, the first number; without the header the start is 0.
    event.range_start = Number(/\d+/.exec(headers.get('Content-Range') ?? '0'))
    headers.set('Content-Disposition', toSaveAs(fileName(file.entry)))
    if (isLive) headers.delete('Content-Length')
    const ended = (bytes: number) => {
      event.bytes = bytes
      event.outcome = bytes === length ? 'served' : 'interrupted'
      // What counts is reaching the end of the content: 600 bytes from 400 on finish a file of
      // 1000, while its first half alone is `served` in the audit but leaves the file open. A live
      // conversion that stops short gets an error, and later requests for it are refused with 409.
      if (event.range_start + bytes === content.size) served(download, file)
      else if (isLive) file.error = 'cancelled'
    }
    return new Response(counted(body, length, ended), { status, headers })
  })
}
