/*
 * Describes, in types alone, what can be asked of the sharing endpoints: path, then method, then
 * the path parameters, query, body and answer. The interfaces split the endpoints by subject, and
 * the intersection at the end joins them into one map.
 */
import type { Share } from '#accounts/records.ts'
import type { CursorPage } from '#core/api/records.ts'
import type {
  AdminUser,
  InviteCreated,
  InviteRecord,
  InviteRequest,
  InviteSettings,
  SharingTemplate,
  TemplateBody,
  UserRole,
} from './records.ts'

/**
 * The first page is asked for without a cursor.
 */
type Paged<T> = { query: { limit: number; cursor?: string }; answer: CursorPage<T> }
type OfAccount = { path: { account_id: string } }
type Revocation = { delete: { path: { invite_id: string }; answer: undefined } }

/**
 * Role and e-mail changes answer with the whole account, which can replace a row. Suspending,
 * unsuspending, restoring and deleting answer with nothing, so the caller has to work out the new
 * state itself.
 */
export interface PeopleExchanges {
  '/admin/users': { get: Paged<AdminUser> }
  '/admin/users/{account_id}': { delete: OfAccount & { query: { confirm_email: string }; answer: undefined } }
  '/admin/users/{account_id}/suspend': { post: OfAccount & { answer: undefined } }
  '/admin/users/{account_id}/unsuspend': { post: OfAccount & { answer: undefined } }
  '/admin/users/{account_id}/restore-sign-in': { post: OfAccount & { answer: undefined } }
  '/admin/users/{account_id}/email': { put: OfAccount & { body: { email: string }; answer: AdminUser } }
  '/admin/users/{account_id}/role': { put: OfAccount & { body: { role: UserRole }; answer: AdminUser } }
  '/admin/users/{account_id}/share': { put: OfAccount & { body: Share; answer: Share } }
}

export interface TemplateExchanges {
  '/admin/sharing-templates': {
    get: { answer: { items: SharingTemplate[] } }
    post: { body: TemplateBody; answer: SharingTemplate }
  }
  '/admin/sharing-templates/{template_id}': {
    /**
     * The body has both name and share, so whoever changes one has to send the other along.
     */
    put: { path: { template_id: string }; body: TemplateBody; answer: SharingTemplate }
  }
}

export interface InvitingExchanges {
  '/admin/invite-settings': { get: { answer: InviteSettings }; put: { body: InviteSettings; answer: undefined } }
  '/admin/invites': { get: Paged<InviteRecord> }
  '/admin/invites/{invite_id}': Revocation
  /** Administrators invite here too. 403 for a member while members may not invite. */
  '/me/invites': { get: Paged<InviteRecord>; post: { body: InviteRequest; answer: InviteCreated } }
  '/me/invites/{invite_id}': Revocation
}

export type SharingExchanges = PeopleExchanges & TemplateExchanges & InvitingExchanges
