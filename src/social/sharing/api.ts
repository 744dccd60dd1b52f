import type { Account, Share } from '#accounts/records.ts'
import { type ApiClient, api, call, callToRemove } from '#core/api/client.ts'
import type { LibraryExchanges } from '#library/exchanges.ts'
import type { LibraryItem } from '#library/records.ts'
import type { SharingExchanges } from './exchanges.ts'
import type { InviteRequest, TemplateBody, UserRole } from './records.ts'

type Exchanges = SharingExchanges &
  Pick<LibraryExchanges, '/libraries' | '/collections'> & { '/me': { get: { answer: Account & { share?: Share } } } }

const PAGE = 100
const COLLECTIONS_PAGE = 60

const paged = (cursor?: string) => ({ params: { query: { limit: PAGE, cursor } } })
const account = (account_id: string) => ({ params: { path: { account_id } } })
const invite = (invite_id: string) => ({ params: { path: { invite_id } } })

/** The other accounts of the server, what they may open, and invites. */
export const sharingApi = (client: ApiClient<Exchanges> = api()) => ({
  people: (cursor?: string) => call(client.GET('/admin/users', paged(cursor))),
  suspend: (id: string) => call(client.POST('/admin/users/{account_id}/suspend', account(id))),
  unsuspend: (id: string) => call(client.POST('/admin/users/{account_id}/unsuspend', account(id))),
  restoreSignIn: (id: string) => call(client.POST('/admin/users/{account_id}/restore-sign-in', account(id))),
  setEmail: (id: string, email: string) =>
    call(client.PUT('/admin/users/{account_id}/email', { ...account(id), body: { email } })),
  setRole: (id: string, role: UserRole) =>
    call(client.PUT('/admin/users/{account_id}/role', { ...account(id), body: { role } })),
  setShare: (id: string, share: Share) =>
    call(client.PUT('/admin/users/{account_id}/share', { ...account(id), body: share })),
  remove: (account_id: string, confirm_email: string) =>
    callToRemove(
      client.DELETE('/admin/users/{account_id}', { params: { path: { account_id }, query: { confirm_email } } }),
    ),

  templates: () => call(client.GET('/admin/sharing-templates')),
  createTemplate: (body: TemplateBody) => call(client.POST('/admin/sharing-templates', { body })),
  updateTemplate: (template_id: string, body: TemplateBody) =>
    call(client.PUT('/admin/sharing-templates/{template_id}', { params: { path: { template_id } }, body })),

  inviteSettings: () => call(client.GET('/admin/invite-settings')),
  setInviteSettings: (on: boolean) => call(client.PUT('/admin/invite-settings', { body: { members_may_invite: on } })),
  allInvites: (cursor?: string) => call(client.GET('/admin/invites', paged(cursor))),
  revokeAny: (id: string) => callToRemove(client.DELETE('/admin/invites/{invite_id}', invite(id))),
  myInvites: (cursor?: string) => call(client.GET('/me/invites', paged(cursor))),
  revokeMine: (id: string) => callToRemove(client.DELETE('/me/invites/{invite_id}', invite(id))),
  invite: (body: InviteRequest) => call(client.POST('/me/invites', { body })),

  me: () => call(client.GET('/me')),
  libraries: () => call(client.GET('/libraries')),
  /** Every page of them: one that is not listed could be neither opened nor closed. */
  async collections(): Promise<{ items: LibraryItem[] }> {
    const found = new Map<string, LibraryItem>()
    let cursor: string | undefined
    do {
      const page = await call(client.GET('/collections', { params: { query: { limit: COLLECTIONS_PAGE, cursor } } }))
      for (const item of page.items) found.set(item.id, item)
      cursor = page.next_cursor
    } while (cursor)
    return { items: [...found.values()] }
  },
})
