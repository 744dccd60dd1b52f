/**
 * Keeps the known notification kinds and the update block rules as constant lists and derives the
 * union types from them, so a new entry extends list and type at once. A kind comes in as a plain
 * string, is checked against the list, and is then turned into a translation key.
 */
export const notificationKinds = [
  'signin.new_country',
  'signin.mailed_link',
  'signin.new_device',
  'account.email_change_reported',
  'account.passkeys_stale',
  'server.address_changed',
  'alert.firing',
  'alert.resolved',
  'compat.warning',
  'update.drain_waiting',
  'update.available',
  'update.started',
  'update.finished',
  'update.rolled_back',
  'request.pending',
  'request.approved',
  'request.declined',
  'request.available',
  'request.failed',
  'download.file_ready',
  'guest.first_play',
  'guest.pin_locked',
  'recommendation.received',
  'cleanup.leaving_soon',
] as const

export type NotificationKind = (typeof notificationKinds)[number]

/** Why an available update is held back. */
export const updateBlockRules = [
  'version_unknown',
  'no_path',
  'unpinned',
  'known_bad',
  'orvan_too_old',
  'out_of_range',
  'no_good_version',
  'no_matrix',
  'inconsistent',
  'companion_newer',
] as const

export type UpdateBlockRule = (typeof updateBlockRules)[number]

export const isNotificationKind = (kind: string): kind is NotificationKind =>
  notificationKinds.some((known) => known === kind)

/** The name of a kind as a whole, where no single notification is at hand. */
export function kindLabelKey(kind: string): string {
  // A kind that is not in the list still gets a label, one shared by all such kinds.
  if (!isNotificationKind(kind)) return 'notifications.prefs.kind.unknown'
  if (kind === 'download.file_ready') return 'notifications.fileReady.title'
  // So 'alert.firing' gives 'notifications.prefs.kind.alert.firing', while 'request.failed' gives
  // 'notifications.request.failed'.
  return kind.startsWith('alert.') ? `notifications.prefs.kind.${kind}` : `notifications.${kind}`
}
