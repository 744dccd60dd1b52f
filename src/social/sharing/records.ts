import type { Share } from '#accounts/records.ts'

export type UserRole = 'admin' | 'member'

/** An account of the server, as the administration lists it. */
export interface AdminUser {
  id: string
  email: string
  display_name?: string
  role: UserRole
  /** Access is closed: the account cannot sign in. */
  suspended: boolean
  /** Absent for an account that never signed in. */
  last_active_at?: string
  /** The names of its profiles. */
  profiles?: string[]
  device_count?: number
  share?: Share
}

/** A preset of access that an administrator's invite can name. */
export interface SharingTemplate {
  id: string
  name: string
  share: Share
}

export type TemplateBody = Omit<SharingTemplate, 'id'>

/** An invite as its creator sees it: never with its link or code. */
export interface InviteRecord {
  id: string
  /** It was mailed there, and only that address can use it. */
  email?: string
  status: 'pending' | 'used' | 'revoked' | 'expired'
  created_at: string
  expires_at: string
  share: Share
  locale?: 'en' | 'ru'
}

export type InviteAccess = { template_id: string } | { share: Share }

export type InviteRequest = Pick<InviteRecord, 'email' | 'locale'> & { expires_in_days: number } & InviteAccess

/** The only time that the link and the code are told. */
export interface InviteCreated {
  invite: InviteRecord
  /** Absent while the server has no public address. */
  url?: string
  token: string
  mail_sent: boolean
}

export interface InviteSettings {
  members_may_invite: boolean
}
