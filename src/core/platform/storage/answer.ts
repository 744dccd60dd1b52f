import type { Fields } from './change.ts'
import type { DownloadRecord } from './records.ts'

/** Asks for what the record lacks, and for all of it when the file has changed. */
export const rangeHeaders = ({ bytesDone, sha256 }: DownloadRecord): Record<string, string> =>
  bytesDone === 0 ? {} : { Range: `bytes=${bytesDone}-`, ...(sha256 && { 'If-Range': `"${sha256}"` }) }

/** The byte of the file with which an answer begins; not a number when it does not say. */
export const rangeStart = ({ status, headers }: Response): number =>
  status === 206 ? Number(/(\d+)-/.exec(headers.get('Content-Range') ?? '')?.[1]) : 0

function totalSize({ status, headers }: Response): number {
  const total = /\/(\d+)\s*$/.exec(headers.get('Content-Range') ?? '')?.[1]
  return Number(total ?? (status === 200 ? headers.get('Content-Length') : 0))
}

/** What an answer tells of the file, over what the record knows. */
export function fileFacts(answer: Response, known: DownloadRecord): Fields {
  const tag = (answer.headers.get('ETag') ?? '').replace(/^W\//, '').replace(/"/g, '')
  const type = answer.headers.get('Content-Type')
  return {
    sha256: /^[0-9a-f]{64}$/.test(tag) ? tag : known.sha256,
    size: (known.bytesDone > 0 && known.size) || totalSize(answer) || known.size,
    contentType: type && !type.startsWith('application/octet-stream') ? type : known.contentType,
  }
}
