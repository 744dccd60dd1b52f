/** A text on its way to the screen: a catalogue key and its named parameters. */
export interface Message {
  key: string
  params?: MessageParams
}

export type MessageParams = Record<string, unknown>

/** One refused input of a request; `field` is a JSON Pointer into the request body. */
export interface FieldError {
  field: string
  code: string
  message_key?: string
  params?: MessageParams
}

/** The server's error envelope. */
export interface ApiErrorBody {
  code: string
  message_key: string
  request_id: string
  params?: MessageParams
  fields?: FieldError[]
}

export interface ApiErrorInit {
  status: number
  code: string
  messageKey: string
  params?: MessageParams | undefined
  fields?: FieldError[] | undefined
  requestId?: string | undefined
  cause?: unknown
}

/** The one error of API calls. Status 0 with code `network` means that no usable answer came. */
export class ApiError extends Error {
  override name = 'ApiError'
  readonly status: number
  readonly code: string
  readonly messageKey: string
  readonly params: MessageParams
  readonly fields: FieldError[]
  readonly requestId: string | undefined

  constructor(init: ApiErrorInit) {
    super(`${init.status} ${init.code}`, init.cause === undefined ? undefined : { cause: init.cause })
    this.status = init.status
    this.code = init.code
    this.messageKey = init.messageKey
    this.params = init.params ?? {}
    this.fields = init.fields ?? []
    this.requestId = init.requestId
  }
}

export const networkError = (cause?: unknown, requestId?: string) =>
  new ApiError({ status: 0, code: 'network', messageKey: 'error.network', requestId, cause })

/** The server may have done it all the same. */
export const isLost = (error: unknown): boolean =>
  !(error instanceof ApiError) || error.status === 0 || error.status >= 500

/** True for an `ApiError` with one of the codes. */
export const hasCode = (error: unknown, ...codes: string[]): error is ApiError =>
  error instanceof ApiError && codes.includes(error.code)

/** No answer of the server itself: none came, a proxy gave one for it, or it is being updated. */
export const hasNoAnswer = (error: unknown): error is ApiError =>
  hasCode(error, 'network', 'unexpected_response', 'updating')
