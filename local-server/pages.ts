import { createHash } from 'node:crypto'
import { readFile } from 'node:fs/promises'
import { join, normalize } from 'node:path'
import { getMimeType } from 'hono/utils/mime'
import { trailerEmbedHost } from '#discover/trailer.ts'
import { rootOf } from './visitor.ts'

/**
 * The server's own WebSocket address, which browsers of older TVs do not count as `'self'`. The request names the host,
 * so anything but a plain name, which could loosen the policy, is left out.
 */
const hubOrigin = (root: string): string => {
  const [, origin] = /^http(s?:\/\/[a-z\d.-]+(:\d+)?)(\/|$)/i.exec(root) ?? []
  return origin ? `ws${origin} ` : ''
}

/** What the page may load and run: nothing inline, and from elsewhere only the player of trailers. */
const policyFor = (root: string): string =>
  [
    "default-src 'self'",
    "img-src 'self' data: blob:",
    "media-src 'self' blob:",
    `connect-src 'self' ${hubOrigin(root)}blob:`,
    `frame-src ${trailerEmbedHost}`,
    "object-src 'none'",
    "base-uri 'self'",
    "form-action 'self'",
    "frame-ancestors 'none'",
  ].join('; ')

const read = (folder: string, name: string): Promise<Buffer<ArrayBuffer> | undefined> =>
  readFile(join(folder, name)).catch(() => undefined)

/** The page of the built application, told where it lives and whether a guest or a member opens it. */
export function drawPage(html: string, base: string, path: string): string {
  const mark = path.startsWith('p/') ? 'p' : 'h'
  return html
    .replace(/<base\b[^>]*>\s*/, '')
    .replace(/<head\b[^>]*>/, (head) => `${head}<base href="${base}/">`)
    .replace(/<body\b[^>]*>/, (body) => `<body id="${mark}"${body.slice(5).replace(/\sid="[^"]*"/, '')}`)
}

/** The name of the build, as the page's entry carries it. */
export async function buildOf(dist: string): Promise<string | undefined> {
  const html = (await read(dist, 'index.html'))?.toString()
  return html && /data-client="[^"+]*\+([^"]+)"/.exec(html)?.[1]
}

/** A file of the build, or the page for every address of the application. */
export async function servePage(request: Request, path: string, dist: string, base: string): Promise<Response> {
  const name = normalize(path)
  const isFile = name !== '.' && name !== 'index.html' && !name.startsWith('..') && !name.endsWith('/')
  const file = isFile
    ? ((await read(dist, name)) ?? (name === 'sw' ? await read(dist, 'sw.js') : undefined))
    : undefined
  if (!file && /^(assets|lite)\//.test(name)) return new Response('Not found', { status: 404 })
  const page = file ? undefined : await read(dist, 'index.html')
  const body = file ?? (page && Buffer.from(drawPage(page.toString(), base, path)))
  if (!body) return new Response(`There is no built application in ${dist}.`, { status: 404 })

  const type = file ? (name === 'sw' ? 'text/javascript' : getMimeType(name)) : 'text/html; charset=utf-8'
  const etag = `"${createHash('sha1').update(body).digest('base64url')}"`
  const headers = new Headers({
    'Content-Type': type ?? 'application/octet-stream',
    // The addresses of built files change with their content.
    'Cache-Control':
      name.startsWith('assets/') || (file && new URL(request.url).searchParams.has('v'))
        ? 'public, max-age=31536000, immutable'
        : 'no-cache',
    ETag: etag,
    ...(page && { 'Content-Security-Policy': policyFor(rootOf(request, base)) }),
  })
  const known = request.headers.get('If-None-Match') === etag
  return new Response(known ? null : body, { status: known ? 304 : 200, headers })
}
