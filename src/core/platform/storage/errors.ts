/** A copied file is not the one that its record describes; `actual` is empty when it is missing or of another size. */
export class AdoptError extends Error {
  override name = 'AdoptError'
  readonly path: string
  readonly expected: string
  readonly actual: string

  constructor(path: string, expected: string, actual = '') {
    super(`import: ${path} does not match its record`)
    this.path = path
    this.expected = expected
    this.actual = actual
  }
}

export type RecordFault = 'too_large' | 'not_json' | 'schema' | 'schema_newer' | 'ids_differ' | 'path'

export class RecordError extends Error {
  override name = 'RecordError'
  readonly fault: RecordFault
  readonly detail: string

  constructor(fault: RecordFault, detail = '') {
    super(`export record: ${fault}${detail && ` (${detail})`}`)
    this.fault = fault
    this.detail = detail
  }
}

export class NotAnExportError extends Error {
  override name = 'NotAnExportError'
  constructor() {
    super('the folder was not exported by Orvan')
  }
}

export class SchemaTooNewError extends Error {
  override name = 'SchemaTooNewError'
  readonly store: string
  readonly found: number | undefined
  readonly supported: number

  constructor(store: string, found: number | undefined, supported: number) {
    super(`${store} schema ${found ?? '?'} is newer than ${supported}`)
    this.store = store
    this.found = found
    this.supported = supported
  }
}

/** The address of a prepared file has expired; the server knows a new one. */
export class UrlGoneError extends Error {
  override name = 'UrlGoneError'
  readonly status: number

  constructor(status: number) {
    super(`offline file: HTTP ${status}`)
    this.status = status
  }
}

export class EvictedError extends Error {
  override name = 'EvictedError'
  constructor(key: string) {
    super(`offline file ${key} is incomplete`)
  }
}

export const isNamed = (error: unknown, ...names: string[]): boolean =>
  names.includes((error as Error | undefined)?.name ?? '')

export const isNoSpace = (error: unknown): boolean =>
  (error as { code?: unknown } | undefined)?.code === 'ENOSPC' ||
  isNamed(error, 'QuotaExceededError', 'NS_ERROR_DOM_QUOTA_REACHED') ||
  // Chromium's database tells it in words only.
  (isNamed(error, 'UnknownError') && (error as Error).message.includes('NO_SPACE'))

/** For cleaning up, where a failure changes nothing for the caller. */
export const ignore = (): undefined => undefined
