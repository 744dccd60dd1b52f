/*
 * Condenses a service's health record into one table row. A single status is worked out first,
 * with reachability ahead of the version verdict, and it then selects the tone, the headline, the
 * detail and the version to install. Seerr's own problems take a side path: they count as
 * unreachable for the details, but get a different headline when the service did answer.
 */
import type { Message } from '#core/api/errors.ts'
import { messageOr } from '#core/api/present.ts'
import type { AdminVersionState, CheckTone, CompatStatus, IntegrationFeature, IntegrationHealth } from './records.ts'

export interface IntegrationRowView extends Pick<IntegrationHealth, 'service' | 'product' | 'mode' | 'reachable'> {
  tone: CheckTone
  /** Message key of the verdict. */
  headline: string
  /**
   * Undefined when the status is ok, since the headline then says enough.
   */
  detail: Message | undefined
  version: string | undefined
  /** The version that turns the features on again. */
  needed: string | undefined
  /**
   * Set only for a known bad version, like the recommended version in `needed`.
   */
  knownBadReason: string | undefined
  disabledFeatures: IntegrationFeature[]
  checkedAt: string | undefined
  adminVersion: string | undefined
  adminVersionState: AdminVersionState | undefined
}

/**
 * Adds the one state that is not about the version, so that a single table covers both.
 */
type Status = CompatStatus | 'unreachable'
type Verdict = Pick<IntegrationRowView, 'tone' | 'headline'>

const verdicts: Record<Status, Verdict> = {
  ok: { tone: 'ok', headline: 'admin.compat.ok' },
  untested: { tone: 'warn', headline: 'admin.compat.untested' },
  below_min: { tone: 'bad', headline: 'admin.compat.belowMin' },
  known_bad: { tone: 'bad', headline: 'admin.compat.knownBad' },
  unknown: { tone: 'warn', headline: 'admin.compat.unknown' },
  unreachable: { tone: 'bad', headline: 'admin.compat.unreachable' },
}

/**
 * For a Seerr that answers but reports a problem, where the headline "unreachable" would be
 * untrue.
 */
const problem: Verdict = { tone: 'bad', headline: 'admin.pill.bad' }

/** The request service words its own problems, whatever its version. */
const fromSeerr = ({ message_key }: IntegrationHealth) => message_key?.startsWith('integration.seerr.') === true

function statusOf(health: IntegrationHealth): Status {
  // Comes first because a version verdict means little while the service cannot be used. An
  // unreachable service marked below_min therefore gets no `needed` version.
  if (!health.reachable || fromSeerr(health)) return 'unreachable'
  // A status that this client does not know becomes 'unknown', which keeps the lookup in
  // `verdicts` from returning undefined.
  return Object.hasOwn(verdicts, health.compat.status) ? health.compat.status : 'unknown'
}

function detailOf(health: IntegrationHealth, status: Status): Message | undefined {
  const { message_key, params, compat, product } = health
  if (fromSeerr(health)) return messageOr(message_key, 'integration.unreachable', params)
  if (status === 'unreachable') return messageOr(message_key, 'integration.unreachable', params, { service: product })
  if (status === 'ok') return
  const { version, min, max } = compat
  // Leaves out missing and empty versions. These values come after compat.params and win over
  // them: with params version 1 and compat version 4, the text says 4.
  const versions = { ...(version && { version }), ...(min && { min }), ...(max && { max }) }
  return messageOr(compat.message_key, `compat.${status}`, compat.params, versions)
}

/** A service's health as a row tells it. */
export function integrationRow(health: IntegrationHealth): IntegrationRowView {
  const { service, product, mode, reachable, compat } = health
  const status = statusOf(health)
  const knownBad = status === 'known_bad'
  // Every Seerr message except the unreachable one means that it replied.
  const answers = fromSeerr(health) && health.message_key !== 'integration.seerr.unreachable'
  return {
    service,
    product,
    mode,
    reachable,
    ...(answers ? problem : verdicts[status]),
    detail: detailOf(health, status),
    version: compat.version,
    needed: status === 'below_min' ? compat.min : knownBad ? compat.recommended : undefined,
    knownBadReason: knownBad ? compat.known_bad_reason : undefined,
    disabledFeatures: compat.disabled_features,
    checkedAt: health.checked_at,
    adminVersion: health.admin_version,
    adminVersionState: health.admin_version_state,
  }
}
