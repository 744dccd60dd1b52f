import type { CursorPage } from '#core/api/records.ts'

export interface NotificationRecord {
  id: string
  /** A `NotificationKind`, or one that a newer server knows. */
  kind: string
  /** Its fields depend on the kind; any may be missing or of another type. */
  payload: Record<string, unknown>
  read: boolean
  created_at: string
}

/** Of the whole account, not of one page. */
export interface UnreadCount {
  unread_count: number
}

export type NotificationPage = CursorPage<NotificationRecord> & UnreadCount

export type EmailDelivery = 'off' | 'immediate' | 'digest'

export interface NotificationKindPrefs {
  kind: string
  /** Absent where the kind always shows in the application. */
  in_app?: boolean
  push: boolean
  email: EmailDelivery
  /** The daily digest can carry this kind. */
  digestible: boolean
  admin_only: boolean
}

export interface NotificationPrefs {
  kinds: NotificationKindPrefs[]
  /** False while the server has no mail provider. */
  email_available: boolean
  /** The digest's time zone; empty when none is stored. */
  timezone: string
  /** Devices that receive pushes for this profile. */
  push_devices: number
}

export type ChannelChange = Partial<Pick<NotificationKindPrefs, 'in_app' | 'push' | 'email'>>

/** What it leaves out stays as it is. */
export interface PrefsChange {
  kinds?: ({ kind: string } & ChannelChange)[]
  timezone?: string
}

export interface PushKey {
  /** In base64url. */
  public_key: string
}

export interface PushSubscriptionBody {
  endpoint: string
  keys: { p256dh: string; auth: string }
  /** In milliseconds since the epoch. */
  expiration_time?: number
}
