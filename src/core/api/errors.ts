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
  lost?: boolean | undefined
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
  /** The server may have done it all the same. Whoever looks and finds that it has not takes this back. */
  lost: boolean

  constructor(init: ApiErrorInit) {
    super(`${init.status} ${init.code}`, init.cause === undefined ? undefined : { cause: init.cause })
    this.status = init.status
    this.code = init.code
    this.messageKey = init.messageKey
    this.params = init.params ?? {}
    this.fields = init.fields ?? []
    this.requestId = init.requestId
    this.lost = init.lost ?? (init.status === 0 || init.status >= 500 || init.code === 'unexpected_response')
  }
}

export const networkError = (cause?: unknown, requestId?: string, lost?: boolean) =>
  new ApiError({ status: 0, code: 'network', messageKey: 'error.network', requestId, cause, lost })

/** A change without a clear answer: the server may have done it all the same. */
export const isLost = (error: unknown): error is ApiError => error instanceof ApiError && error.lost

/** What is on show may no longer be so: the change may have been made after all, or somebody else was faster. */
export const isOutdating = (error: unknown): boolean =>
  isLost(error) || (error instanceof ApiError && [404, 409].includes(error.status))

/** True for an `ApiError` with one of the codes. */
export const hasCode = (error: unknown, ...codes: string[]): error is ApiError =>
  error instanceof ApiError && codes.includes(error.code)

/** No answer of the server itself: none came, a proxy gave one for it, or it is being updated. */
export const hasNoAnswer = (error: unknown): error is ApiError =>
  hasCode(error, 'network', 'unexpected_response', 'updating')

/** A change of which the server itself has said nothing. */
export const isUnanswered = (error: unknown): boolean => isLost(error) && hasNoAnswer(error)
