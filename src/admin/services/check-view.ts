/*
 * Turns the server's check results into what the page shows: a tone, a message and, for services,
 * a title and the features that are off. A service check first becomes one of a few outcomes, and
 * the outcome then selects tone and fallback text. Hardware checks skip that step and go by their
 * status. Reasons, statuses and message keys from the server may be unknown here, so each lookup
 * has a fallback.
 */
import type { Message, MessageParams } from '#core/api/errors.ts'
import { messageOr, own } from '#core/api/present.ts'
import type { CheckTone, HardwareCheck, ServiceCheck } from './records.ts'

export type CheckOutcome = 'ok' | 'untested' | 'belowMin' | 'knownBad' | 'unreachable' | 'badKey' | 'failed'

export interface CheckView {
  outcome: CheckOutcome
  tone: CheckTone
  title: string
  detail: Message
  disabledFeatures: string[]
}

/**
 * Several reasons may share an outcome: an unknown version still counts as ok, and a wrong service
 * as a plain failure.
 */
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

/**
 * The detail is only the fallback; a message key from the server is tried first.
 */
const outcomes: Record<CheckOutcome, { tone: CheckTone; detail: string }> = {
  ok: { tone: 'ok', detail: 'setup.test.ok' },
  untested: { tone: 'warn', detail: 'compat.untested' },
  belowMin: { tone: 'bad', detail: 'compat.below_min' },
  knownBad: { tone: 'bad', detail: 'compat.known_bad' },
  unreachable: { tone: 'bad', detail: 'setup.test.unreachable' },
  badKey: { tone: 'bad', detail: 'setup.test.unauthorized' },
  failed: { tone: 'bad', detail: 'setup.test.failed' },
}

/**
 * Drops entries that are undefined, so that the message gets only the versions that the server
 * sent.
 */
const present = (record: MessageParams): MessageParams =>
  Object.fromEntries(Object.entries(record).filter(([, value]) => value !== undefined))

export function checkResultView(check: ServiceCheck): CheckView {
  const { compat } = check
  // The reason decides before `ok` does. Only a reason without an entry falls back to the flag:
  // 'novel' with ok false becomes 'failed'.
  const outcome = own(outcomeByReason, check.reason) ?? (check.ok ? 'ok' : 'failed')
  const { tone, detail } = outcomes[outcome]
  // The verdict on the version words the detail ahead of the check's own message, as it is the
  // more specific of the two.
  return {
    outcome,
    tone,
    title: `setup.check.${outcome}`,
    detail: messageOr(
      compat?.message_key ?? check.message_key,
      detail,
      present({ version: check.version, min: compat?.min, max: compat?.max, recommended: compat?.recommended }),
      check.params,
      compat?.params,
    ),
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
  // A status that is neither usable nor unverified is bad, and one without a key in the table gets
  // the text for an unexpected response.
  return {
    ok,
    tone: ok ? 'ok' : check.status === 'unverified' ? 'warn' : 'bad',
    message: messageOr(
      check.message_key,
      own(hardwareKeyByStatus, check.status) ?? 'error.unexpected_response',
      check.params,
    ),
  }
}
