import { type NotificationKind, notificationKinds } from '#notifications/kinds.ts'
import type { NotificationKindPrefs } from '#notifications/records.ts'

const forAdministrators = /^(server|alert|compat|update)\.|^account\.email_change_reported$/
const digestible = /^(request|recommendation|cleanup|guest)\.|^update\.available$/

/** Kinds that start otherwise than with push on and e-mail off. */
const exceptions: Partial<Record<NotificationKind, Partial<NotificationKindPrefs>>> = {
  'signin.new_country': { in_app: true, push: false },
  'signin.mailed_link': { push: false },
  'account.email_change_reported': { email: 'immediate' },
  'download.file_ready': { in_app: true },
}

/** How each kind reaches an account that has chosen nothing yet. */
export const firstChannels = (): NotificationKindPrefs[] =>
  notificationKinds.map((kind) => ({
    kind,
    push: true,
    email: 'off',
    digestible: digestible.test(kind),
    admin_only: forAdministrators.test(kind),
    ...exceptions[kind],
  }))
