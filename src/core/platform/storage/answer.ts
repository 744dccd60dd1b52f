import type { Fields } from './change.ts'
import type { DownloadRecord } from './records.ts'

/** Asks for what the record lacks, and for all of it when the file has changed. */
export function rangeHeaders({ bytesDone, sha256, etag = sha256 && `"${sha256}"` }: DownloadRecord) {
  const headers: Record<string, string> = bytesDone === 0 ? {} : { Range: `bytes=${bytesDone}-` }
  return bytesDone > 0 && etag ? { ...headers, 'If-Range': etag } : headers
}

/** The byte of the file with which an answer begins; not a number when it does not say. */
export const rangeStart = ({ status, headers }: Response): number =>
  status === 206 ? Number(/(\d+)-/.exec(headers.get('Content-Range') ?? '')?.[1]) : 0

/** The answer goes on with a file of another length: what is stored belongs to one that is gone. */
export const isOfAnotherFile = (answer: Response, { bytesDone, size }: DownloadRecord): boolean =>
  answer.status === 206 && bytesDone > 0 && size > 0 && (totalSize(answer) || size) !== size

function totalSize({ status, headers }: Response): number {
  const total = /\/(\d+)\s*$/.exec(headers.get('Content-Range') ?? '')?.[1]
  return Number(total ?? (status === 200 ? headers.get('Content-Length') : 0))
}

/** What an answer tells of the file, over what the record knows. */
export function fileFacts(answer: Response, known: DownloadRecord): Fields {
  const etag = answer.headers.get('ETag') ?? ''
  const digest = /^[0-9a-f]{64}$/.exec(etag.replace(/^W\//, '').replace(/"/g, ''))?.[0]
  const type = answer.headers.get('Content-Type')
  return {
    sha256: digest ?? known.sha256,
    // A weak one does not promise the same bytes.
    etag: digest || !etag.startsWith('"') ? undefined : etag,
    size: (known.bytesDone > 0 && known.size) || totalSize(answer) || known.size,
    contentType: type && !type.startsWith('application/octet-stream') ? type : known.contentType,
  }
}
