import { hasMessage, i18n } from '../i18n/i18n.svelte.ts'
import { ApiError, type Message, type MessageParams } from './errors.ts'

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
const own = <T>(table: Record<string, T>, key: string | undefined): T | undefined =>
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

/** Any thrown value as the message of a whole form. Ensure the `server` namespace before. */
export function errorMessage(error: unknown): Message {
  if (!(error instanceof ApiError)) return { key: 'error.network' }
  return message(chooseKey(error.messageKey, error.code, error.status, errorKeyByCode), stringifyBooleans(error.params))
}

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

export type CheckOutcome = 'ok' | 'untested' | 'belowMin' | 'knownBad' | 'unreachable' | 'badKey' | 'failed'
export type CheckTone = 'ok' | 'warn' | 'bad'

export type CompatStatus = 'ok' | 'untested' | 'below_min' | 'known_bad' | 'unknown'

/** What a companion service's version means for the server. */
export interface CompatInfo {
  status?: CompatStatus
  version?: string
  known_bad_reason?: string
  min?: string
  max?: string
  recommended?: string
  message_key?: string
  params?: MessageParams
  disabled_features?: string[]
}

/** The server's result of testing the connection to a companion service. */
export interface ServiceCheck {
  ok: boolean
  reason?: string
  version?: string
  message_key?: string
  params?: MessageParams
  compat?: CompatInfo
}

export interface HardwareCheck {
  status: 'usable' | 'not_reachable' | 'unverified'
  message_key?: string
  params?: MessageParams
}

export interface CheckView {
  outcome: CheckOutcome
  tone: CheckTone
  title: string
  detail: Message
  disabledFeatures: string[]
}

const outcomeByReason: Record<string, CheckOutcome> = {
  ok: 'ok',
  version_unknown: 'ok',
  untested_version: 'untested',
  below_min: 'belowMin',
  known_bad: 'knownBad',
  unreachable: 'unreachable',
  wrong_service: 'failed',
  failed: 'failed',
  unauthorized: 'badKey',
}

const outcomes: Record<CheckOutcome, { tone: CheckTone; detail: string }> = {
  ok: { tone: 'ok', detail: 'setup.test.ok' },
  untested: { tone: 'warn', detail: 'compat.untested' },
  belowMin: { tone: 'bad', detail: 'compat.below_min' },
  knownBad: { tone: 'bad', detail: 'compat.known_bad' },
  unreachable: { tone: 'bad', detail: 'setup.test.unreachable' },
  badKey: { tone: 'bad', detail: 'setup.test.unauthorized' },
  failed: { tone: 'bad', detail: 'setup.test.failed' },
}

const known = (key: string | undefined, fallback: string) => (key && hasMessage(key) ? key : fallback)

/** The server's message when a loaded catalogue has it, else the fallback. Of the parameters the later ones win. */
export const messageOr = (
  key: string | undefined,
  fallback: string,
  ...params: (MessageParams | undefined)[]
): Message => message(known(key, fallback), stringifyBooleans(Object.assign({}, ...params)))

const present = (record: MessageParams): MessageParams =>
  Object.fromEntries(Object.entries(record).filter(([, value]) => value !== undefined))

export function checkResultView(check: ServiceCheck): CheckView {
  const { compat } = check
  const outcome = own(outcomeByReason, check.reason) ?? (check.ok ? 'ok' : 'failed')
  const { tone, detail } = outcomes[outcome]
  return {
    outcome,
    tone,
    title: `setup.check.${outcome}`,
    detail: {
      key: known(compat?.message_key ?? check.message_key, detail),
      params: {
        ...present({ version: check.version, min: compat?.min, max: compat?.max, recommended: compat?.recommended }),
        ...stringifyBooleans(check.params),
        ...stringifyBooleans(compat?.params),
      },
    },
    disabledFeatures: compat?.disabled_features ?? [],
  }
}

const hardwareKeyByStatus: Record<string, string> = {
  usable: 'setup.hardware.check.usable',
  not_reachable: 'setup.hardware.check.not_reachable',
  unverified: 'setup.hardware.check.not_connected',
}

export interface HardwareCheckView {
  ok: boolean
  tone: CheckTone
  message: Message
}

export function hardwareCheckView(check: HardwareCheck): HardwareCheckView {
  const ok = check.status === 'usable'
  return {
    ok,
    tone: ok ? 'ok' : check.status === 'unverified' ? 'warn' : 'bad',
    message: message(
      known(check.message_key, own(hardwareKeyByStatus, check.status) ?? 'error.unexpected_response'),
      stringifyBooleans(check.params),
    ),
  }
}

/** Some refusals are worded by the server's catalogue; without it the general texts serve. */
export const ensureServerTexts = (): Promise<void> => i18n.ensure('server').catch(() => {})
