/*
 * Reads uploaded pictures and serves them back. The type is found from the leading bytes and
 * stored with the picture, and the same type is later sent as Content-Type, so what the upload
 * claims to be plays no part.
 */
import { absent, refuse } from '../handlers.ts'
import { iso } from '../household.ts'
import type { Picture } from './state.ts'

const LARGEST = 2_097_152

/**
 * Bytes shorter than a signature simply do not match. In WebP the four dots skip the size field,
 * and the s flag lets them match line-break bytes too.
 */
const signatures: [string, (bytes: Buffer) => boolean][] = [
  ['image/png', (bytes) => bytes.subarray(0, 8).equals(Buffer.from('89504e470d0a1a0a', 'hex'))],
  ['image/jpeg', (bytes) => bytes.subarray(0, 3).equals(Buffer.from('ffd8ff', 'hex'))],
  ['image/gif', (bytes) => /^GIF8[79]a/.test(bytes.toString('latin1', 0, 6))],
  ['image/webp', (bytes) => /^RIFF....WEBP/s.test(bytes.toString('latin1', 0, 12))],
]

/** An uploaded picture; what it is, its own first bytes tell. */
export async function readPicture(upload: Blob, now: number): Promise<Picture> {
  // Refused before the content is copied into a Buffer; exactly 2,097,152 bytes still pass.
  if (upload.size > LARGEST) throw refuse(413, 'avatar_too_large')
  const bytes = Buffer.from(await upload.arrayBuffer())
  const type = signatures.find(([, matches]) => matches(bytes))?.[0]
  if (!type) throw refuse(422, 'avatar_unreadable')
  return { bytes, type, updated_at: iso(now) }
}

/** The address names the picture's version, so it may be kept for good. */
export function pictureResponse(picture: Picture | undefined): Response {
  const { bytes, type } = picture ?? absent()
  return new Response(bytes, {
    headers: { 'Content-Type': type, 'Cache-Control': 'private, max-age=31536000, immutable' },
  })
}
