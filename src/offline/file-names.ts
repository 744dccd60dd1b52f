/*
 * Makes file names out of free text and picks file extensions for content types, each with a
 * fallback for input that yields nothing usable.
 */
import type { FileDownload } from './files/records.ts'

const LONGEST_NAME = 120

const EXTENSIONS = new Map(
  Object.entries({
    'video/mp4': 'mp4',
    'video/x-matroska': 'mkv',
    'video/webm': 'webm',
    'video/quicktime': 'mov',
    'audio/mp4': 'm4a',
    'audio/x-m4a': 'm4a',
    'audio/aac': 'aac',
    'audio/mpeg': 'mp3',
    'audio/flac': 'flac',
    'audio/x-flac': 'flac',
    'audio/ogg': 'ogg',
    'audio/opus': 'opus',
    'audio/webm': 'weba',
    'audio/x-matroska': 'mka',
    'audio/wav': 'wav',
    'audio/x-wav': 'wav',
    'image/jpeg': 'jpg',
    'image/png': 'png',
    'image/webp': 'webp',
  }),
)

/** A name that every file system takes. */
export function safeFileName(text: string, fallback = 'download'): string {
  // Forbidden characters become spaces so that words stay apart: `Day 1/2: Dawn` ends as `Day 1 2
  // Dawn` once runs of spaces are joined.
  const spaced = Array.from(text, (character) =>
    character < ' ' || '\\/:*?"<>|'.includes(character) ? ' ' : character,
  )
  const clean = spaced
    .join('')
    .replace(/\s+/g, ' ')
    .replace(/^[ .]+|[ .]+$/g, '')
  // Cutting by code points keeps surrogate pairs whole. The cut may leave a space at the end,
  // hence the second trim.
  return Array.from(clean).slice(0, LONGEST_NAME).join('').trim() || fallback
}

export function extensionFor(contentType: string, kind = 'film'): string {
  // Parameters and case are dropped, so `Audio/MPEG; x=1` finds `mp3`.
  const type = contentType.replace(/;.*/, '').trim().toLowerCase()
  const known = EXTENSIONS.get(type)
  if (known) return known
  if (type.startsWith('image/')) return 'jpg'
  return type.startsWith('audio/') || kind === 'track' || kind === 'album' ? 'm4a' : 'mp4'
}

/** Of a title that was prepared as files. */
export const downloadName = ({ entries, item_id }: FileDownload): string => entries[0]?.name ?? item_id
