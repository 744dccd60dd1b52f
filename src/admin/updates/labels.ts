/*
 * Maps the values of the update records to message keys for the updates pages. Most tables are
 * typed as a Record over a whole union, so a value added to the union does not compile until it
 * has a key here. The tables hold keys and not finished text, so the wording itself lives with the
 * translations.
 */
import type { UpdateBlockRule } from '#notifications/kinds.ts'
import type {
  UpdateChange,
  UpdateChannel,
  UpdateDownloadCause,
  UpdateMode,
  UpdateRunKind,
  UpdateRunState,
  UpdateTrigger,
} from './records.ts'

export const changeKeys: Record<UpdateChange, string> = {
  patch: 'admin.updates.change.patch',
  minor: 'admin.updates.change.minor',
  major: 'admin.updates.change.major',
}

export const channelKeys: Record<UpdateChannel, string> = {
  stable: 'admin.updates.channel.stable',
  beta: 'admin.updates.channel.beta',
}

export const modeKeys: Record<UpdateMode, string> = {
  off: 'admin.updates.mode.off',
  notify: 'admin.updates.mode.notify',
  auto: 'admin.updates.mode.auto',
}

/**
 * Has the same modes as the table above, so a new mode needs an entry in both.
 */
export const modeHintKeys: Record<UpdateMode, string> = {
  off: 'admin.updates.mode.hint.off',
  notify: 'admin.updates.mode.hint.notify',
  auto: 'admin.updates.mode.hint.auto',
}

export const runKindKeys: Record<UpdateRunKind, string> = {
  apply: 'admin.updates.kind.apply',
  rollback: 'admin.updates.kind.rollback',
  self_update: 'admin.updates.kind.self_update',
}

export const triggerKeys: Record<UpdateTrigger, string> = {
  manual: 'admin.updates.trigger.manual',
  auto: 'admin.updates.trigger.auto',
}

/**
 * Covers runs that are still moving as well as those that have ended; nothing here tells the two
 * apart.
 */
export const runStateKeys: Record<UpdateRunState, string> = {
  planned: 'admin.updates.state.planned',
  verifying: 'admin.updates.state.verifying',
  waiting_idle: 'admin.updates.state.waiting_idle',
  draining: 'admin.updates.state.draining',
  backing_up: 'admin.updates.state.backing_up',
  pulling: 'admin.updates.state.pulling',
  recreating: 'admin.updates.state.recreating',
  health_gate: 'admin.updates.state.health_gate',
  handover: 'admin.updates.state.handover',
  done: 'admin.updates.state.done',
  rolling_back: 'admin.updates.state.rolling_back',
  failed: 'admin.updates.state.failed',
  canceled: 'admin.updates.state.canceled',
  rolled_back: 'admin.updates.state.rolled_back',
  rollback_failed: 'admin.updates.state.rollback_failed',
}

/**
 * The key endings do not repeat the causes: 'not_found' leads to 'missing' and 'download_failed'
 * to 'other'. A key can therefore not be built from the cause and has to be looked up.
 */
export const downloadCauseKeys: Record<UpdateDownloadCause, string> = {
  registry_unavailable: 'admin.updates.download.unavailable',
  not_found: 'admin.updates.download.missing',
  verification_failed: 'admin.updates.download.verification',
  download_failed: 'admin.updates.download.other',
}

/**
 * Without an annotation the type is inferred, so keyof gives exactly 'format' and 'same', and no
 * union elsewhere forces a new entry.
 */
export const windowErrorKeys = {
  format: 'admin.updates.settings.error.format',
  same: 'admin.updates.settings.error.same',
}

/**
 * Each rule needs both texts, why the update is blocked and how to unblock it; leaving one out
 * does not compile. The 'unknown' entry is added to the union by hand, which gives callers a pair
 * to fall back on for a rule that has no entry, as a plain lookup would yield undefined.
 */
export const blockRuleKeys: Record<UpdateBlockRule | 'unknown', { why: string; unblock: string }> = {
  version_unknown: { why: 'admin.updates.rule.version_unknown', unblock: 'admin.updates.unblock.version_unknown' },
  no_path: { why: 'admin.updates.rule.no_path', unblock: 'admin.updates.unblock.no_path' },
  unpinned: { why: 'admin.updates.rule.unpinned', unblock: 'admin.updates.unblock.unpinned' },
  known_bad: { why: 'admin.updates.rule.known_bad', unblock: 'admin.updates.unblock.known_bad' },
  orvan_too_old: { why: 'admin.updates.rule.orvan_too_old', unblock: 'admin.updates.unblock.orvan_too_old' },
  out_of_range: { why: 'admin.updates.rule.out_of_range', unblock: 'admin.updates.unblock.out_of_range' },
  no_good_version: { why: 'admin.updates.rule.no_good_version', unblock: 'admin.updates.unblock.no_good_version' },
  no_matrix: { why: 'admin.updates.rule.no_matrix', unblock: 'admin.updates.unblock.no_matrix' },
  inconsistent: { why: 'admin.updates.rule.inconsistent', unblock: 'admin.updates.unblock.inconsistent' },
  companion_newer: { why: 'admin.updates.rule.companion_newer', unblock: 'admin.updates.unblock.companion_newer' },
  unknown: { why: 'admin.updates.rule.unknown', unblock: 'admin.updates.unblock.unknown' },
}
