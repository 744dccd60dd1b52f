import { hasMessage, i18n } from '../i18n/i18n.svelte.ts'
import { ApiError, isUnanswered, type Message, type MessageParams } from './errors.ts'

const keyed = (codes: string) => Object.fromEntries(codes.split(' ').map((code) => [code, `error.${code}`]))

const errorKeyByCode: Record<string, string> = keyed(
  'network unexpected_response invalid_request validation_failed unauthorized forbidden csrf_rejected not_found conflict admin_exists setup_completed setup_incomplete payload_too_large client_outdated rate_limited internal unavailable',
)

/** Only for field errors: the same code can mean something else for the whole request. */
const fieldKeyByCode: Record<string, string> = {
  required: 'error.field.required',
  too_short: 'error.field.too_short',
  invalid: 'error.field.invalid',
  not_found: 'error.field.path_not_found',
  path_not_found: 'error.field.path_not_found',
  not_writable: 'error.field.path_not_writable',
  taken: 'error.field.taken',
  not_reachable: 'setup.hardware.check.not_reachable',
}

const statusKey = (status: number) =>
  status === 0 ? 'error.network' : status >= 500 ? 'error.internal' : 'error.unexpected_response'

// Codes come from outside, so only the tables' own rows count.
export const own = <T>(table: Record<string, T>, key: string | undefined): T | undefined =>
  key !== undefined && Object.hasOwn(table, key) ? table[key] : undefined

/** The server's key when a loaded catalogue has it, else the key by code, else by status. */
const chooseKey = (messageKey: string | undefined, code: string, status: number, byCode: Record<string, string>) =>
  messageKey && hasMessage(messageKey) ? messageKey : (own(byCode, code) ?? statusKey(status))

const stringifyBooleans = (params: MessageParams | undefined): MessageParams | undefined =>
  params &&
  Object.fromEntries(
    Object.entries(params).map(([name, value]) => [name, typeof value === 'boolean' ? String(value) : value]),
  )

const message = (key: string, params: MessageParams | undefined): Message => (params ? { key, params } : { key })

/**
 * Any thrown value as the message of a whole form. Ensure the `server` namespace before. "Try again" would ask for what
 * may be done already, and may take it back.
 */
export function errorMessage(error: unknown): Message {
  if (isUnanswered(error)) return { key: 'error.unanswered' }
  if (!(error instanceof ApiError)) return { key: 'error.network' }
  return message(chooseKey(error.messageKey, error.code, error.status, errorKeyByCode), stringifyBooleans(error.params))
}

/** A screen's own words for a failure, where it is known to be one. */
export const failureMessage = (error: unknown, own: Message): Message =>
  isUnanswered(error) ? errorMessage(error) : own

/** The refused inputs of a request, by the JSON Pointer of each. */
export function fieldErrors(error: unknown): Record<string, Message> {
  if (!(error instanceof ApiError)) return {}
  return Object.fromEntries(
    error.fields.map((field) => [
      field.field,
      message(chooseKey(field.message_key, field.code, error.status, fieldKeyByCode), stringifyBooleans(field.params)),
    ]),
  )
}

const known = (key: string | undefined, fallback: string) => (key && hasMessage(key) ? key : fallback)

/** The server's message when a loaded catalogue has it, else the fallback. Of the parameters the later ones win. */
export const messageOr = (
  key: string | undefined,
  fallback: string,
  ...params: (MessageParams | undefined)[]
): Message => message(known(key, fallback), stringifyBooleans(Object.assign({}, ...params)))

/** Some refusals are worded by the server's catalogue; without it the general texts serve. */
export const ensureServerTexts = (): Promise<void> => i18n.ensure('server').catch(() => {})
