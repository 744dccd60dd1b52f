/*
 * Wraps the server's account, sharing template and invite endpoints in one object of typed calls,
 * built anew by each call of the factory around the client it is given or the default one. Lists
 * of people, invites and collections are followed through all their pages before they are
 * returned, while the other reads are single requests. A lookup on top of the people list tells
 * whether an account has reached an expected state.
 */
import type { Account, Share } from '#accounts/records.ts'
import { type ApiClient, api, call, callToRemove } from '#core/api/client.ts'
import type { CursorPage } from '#core/api/records.ts'
import { isSo } from '#core/api/settled.ts'
import type { LibraryExchanges } from '#library/exchanges.ts'
import type { SharingExchanges } from './exchanges.ts'
import type { AdminUser, InviteRequest, TemplateBody, UserRole } from './records.ts'

/**
 * Only the paths named here can be called with types. The answer of `/me` is widened by an
 * optional share, which a member's view of access reads.
 */
type Exchanges = SharingExchanges &
  Pick<LibraryExchanges, '/libraries' | '/collections'> & { '/me': { get: { answer: Account & { share?: Share } } } }

const PAGE = 100
const COLLECTIONS_PAGE = 60

const paged = (cursor: string | undefined, limit = PAGE) => ({ params: { query: { limit, cursor } } })
const account = (account_id: string) => ({ params: { path: { account_id } } })
const invite = (invite_id: string) => ({ params: { path: { invite_id } } })

/** For what must be complete: who or what is not listed could be neither opened nor closed. */
async function everyPage<T extends { id: string }>(
  read: (cursor: string | undefined) => Promise<CursorPage<T>>,
): Promise<{ items: T[] }> {
  // Keyed by id because a row can come again when the list shifts between two requests. Pages [a,
  // b] and [b, c] give a, b, c: a repeated row keeps its first position but takes the later data.
  const found = new Map<string, T>()
  let cursor: string | undefined
  do {
    // A page that fails rejects the whole read, so callers never take part of a list for all of
    // it.
    const page = await read(cursor)
    for (const item of page.items) found.set(item.id, item)
    // A missing or empty cursor ends the loop. The first request is sent without one, so even an
    // empty list costs one call.
    cursor = page.next_cursor
  } while (cursor)
  return { items: [...found.values()] }
}

/** The other accounts of the server, what they may open, and invites. */
export const sharingApi = (client: ApiClient<Exchanges> = api()) => ({
  people: () => everyPage((cursor) => call(client.GET('/admin/users', paged(cursor)))),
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
  allInvites: () => everyPage((cursor) => call(client.GET('/admin/invites', paged(cursor)))),
  // `invite` here is the path helper above, not the method of that name further down.
  revokeAny: (id: string) => callToRemove(client.DELETE('/admin/invites/{invite_id}', invite(id))),
  myInvites: () => everyPage((cursor) => call(client.GET('/me/invites', paged(cursor)))),
  revokeMine: (id: string) => callToRemove(client.DELETE('/me/invites/{invite_id}', invite(id))),
  // Administrators create invites through this path too; only listing and revoking have separate
  // calls for them.
  invite: (body: InviteRequest) => call(client.POST('/me/invites', { body })),

  me: () => call(client.GET('/me')),
  libraries: () => call(client.GET('/libraries')),
  collections: () => everyPage((cursor) => call(client.GET('/collections', paged(cursor, COLLECTIONS_PAGE)))),
})

/** Somebody as the server has them now, if they are `so`. */
export async function findPerson(id: string, so: Partial<AdminUser> = {}): Promise<AdminUser | undefined> {
  // Reads all the people and matches on the id plus the expected fields. With `{ suspended: true
  // }`, an account that is still active gives undefined, just as an unknown id does.
  return (await sharingApi().people()).items.find((person) => isSo(person, { id, ...so }))
}
