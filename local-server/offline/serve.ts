import type { HttpBindings } from '@hono/node-server'
import { Hono } from 'hono'
import { randomId } from '../accounts/secrets.ts'
import { createGate, type Line, sendPieces } from '../playback/serve.ts'
import type { Downloads } from './downloads.ts'
import { damaged } from './files.ts'

/** What a test makes of the way to the device. */
export interface DownloadLine extends Line {
  /** Always sends the whole file. */
  ignore_range?: boolean
  /** One byte is not the one that the digest was made of. */
  damaged?: boolean
}

/** The prepared files, at addresses that need no sign-in. */
export function serveFiles(downloads: Downloads) {
  const gate = createGate()
  /** By title; '' for all others. */
  const lines = new Map<string, DownloadLine>()
  const expired = new Map<string, 403 | 410>()
  const asked: { item_id: string; range?: string }[] = []

  const media = new Hono().get('/o/:token', ({ req, env, body }) => {
    const token = req.param('token')
    const found = downloads.everywhere().find(({ download }) => download.token === token)
    if (!found) return body(null, expired.get(token) ?? 410)
    const item_id = found.download.entry.item.id
    asked.push({ item_id, range: req.header('Range') })
    const line = lines.get(item_id) ?? lines.get('') ?? {}
    const { content, type, sha256 } = downloads.fileOf(found.download)
    return sendPieces(line.damaged ? damaged(content) : content, line.ignore_range ? new Request(req.url) : req.raw, {
      type,
      tag: sha256,
      line,
      gate,
      isValid: () => found.shelf.downloads.get(item_id) === found.download,
      cut: () => void (env as Partial<HttpBindings> | undefined)?.incoming?.socket.destroy(),
    })
  })

  return {
    media,
    control: {
      /** For all prepared files or one title's; without anything else the line is undisturbed. */
      setDownloadLine: ({ item_id = '', ...line }: DownloadLine & { item_id?: string }) =>
        void lines.set(item_id, line),
      /** Every address that was handed out answers with this status from now on. */
      expireDownloadUrls(status: 403 | 410) {
        for (const { download } of downloads.everywhere()) {
          expired.set(download.token, status)
          download.token = randomId()
        }
      },
      /** Every request for a prepared file, in order. */
      downloadLog: () => asked,
    },
  }
}
