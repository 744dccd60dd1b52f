/*
 * Lets people make, list and revoke invites, for admins over all of them and for others over their
 * own. A new invite passes the checks on the inviter, the lifetime, the share and the address
 * before it is stored, and only then is mail sent. Invites stay in the shared `invitations` after
 * they are revoked or run out; just their status tells them apart.
 */
import { nothingShare } from '#social/shares.ts'
import type { InvitingExchanges } from '#social/sharing/exchanges.ts'
import type { InviteRecord, InviteRequest, SharingTemplate } from '#social/sharing/records.ts'
import { adultsOnly, checkNewEmail, insist } from '../../accounts/checks.ts'
import { randomToken } from '../../accounts/secrets.ts'
import type { Invitation, Invitations } from '../../accounts/sign-in/invitations.ts'
import type { Session } from '../../accounts/state.ts'
import { absent, type Handlers, invalid, type Query, refuse } from '../../handlers.ts'
import { type Household, iso } from '../../household.ts'
import { page } from '../../library/pages.ts'
import { DAY } from '../../library/titles/entries.ts'
import { exceeds, readShare } from './shares.ts'

/** Making, listing and revoking invites; `accounts/sign-in/invitations.ts` signs people up with them. */
export function inviteHandlers(
  household: Household,
  invitations: Invitations,
  templates: SharingTemplate[],
): Handlers<InvitingExchanges> {
  const { mail, now, settings } = household

  // `expired` is worked out at reading and never stored here: a pending invite past its time is
  // shown so, while a used or revoked one keeps its status.
  const view = ({ id, email, status, created_at, expires_at, share, locale }: Invitation): InviteRecord => ({
    id,
    share,
    created_at: iso(created_at),
    expires_at: iso(expires_at),
    status: status === 'pending' && expires_at < now() ? 'expired' : status,
    ...(email && { email }),
    ...(locale && { locale }),
  })

  // Turns the stored order round before paging, with 100 to a page unless a limit is given.
  const listed = (all: Invitation[], query: Query<'limit' | 'cursor'>) =>
    page(all.map(view).reverse(), ({ id }) => id, query.number('limit') ?? 100, query.text('cursor'))

  const madeBy = ({ account }: Session) => invitations.all.filter(({ inviter }) => inviter === account)

  // `among` sets how far the caller reaches: admins pass all invites, others only their own, and
  // an id outside it counts as absent. Revoking twice does no harm, but a used invite is refused
  // with 409.
  function revoke(among: Invitation[], id: string): undefined {
    const invitation = among.find((each) => each.id === id) ?? absent()
    if (invitation.status === 'used') throw refuse(409, 'invite_used')
    invitation.status = 'revoked'
  }

  function invitersOnly(session: Session): void {
    adultsOnly(session)
    if (session.account.role !== 'admin' && !settings.members_may_invite) throw refuse(403, 'invites_disabled')
  }

  function shareOf(request: InviteRequest, { account }: Session) {
    // A share comes either from a template or from the request itself; sending both is refused
    // instead of letting one win.
    if ('template_id' in request && 'share' in request) throw invalid({ '/template_id': 'invalid' })
    const sent = 'share' in request ? request.share : templates.find(({ id }) => id === request.template_id)?.share
    const share = readShare(sent, 'share' in request ? '/share' : '/template_id')
    // Nobody but an admin can pass on more than they have. An account without a share of its own
    // is measured against `nothingShare`.
    if (account.role !== 'admin' && exceeds(share, account.share ?? nothingShare)) throw refuse(403, 'exceeds_own')
    return share
  }

  return {
    '/admin/invite-settings': {
      get: () => ({ members_may_invite: settings.members_may_invite }),
      put({ body }) {
        // Anything other than a plain `true` turns invites by members off.
        settings.members_may_invite = body.members_may_invite === true
      },
    },
    '/admin/invites': { get: ({ query }) => listed(invitations.all, query) },
    '/admin/invites/{invite_id}': { delete: ({ path }) => revoke(invitations.all, path.invite_id) },
    '/me/invites': {
      get({ session, query }) {
        invitersOnly(session)
        return listed(madeBy(session), query)
      },
      post({ session, body }) {
        invitersOnly(session)
        const { expires_in_days: days, email, locale } = body
        // The negation also refuses undefined and NaN, for which both comparisons are false.
        if (!(days >= 1 && days <= 90)) throw invalid({ '/expires_in_days': 'invalid' })
        const share = shareOf(body, session)
        // Mail is needed only for an invite with an address; without one, the inviter passes on
        // the token from the answer.
        if (email !== undefined) {
          mail.require()
          insist(checkNewEmail('/email', email, household))
        }
        // The time is read once, so that the lifetime is exact: 7 days give `created_at + 7 *
        // DAY`.
        const [inviter, token, created_at] = [session.account, randomToken(), now()]
        const invitation = invitations.add({
          token,
          inviter,
          share,
          verify_address: false,
          created_at,
          expires_at: created_at + days * DAY,
          ...(email && { email: email.trim() }),
          ...(locale && { locale }),
        })
        const path = `/invite?token=${token}`
        if (invitation.email) {
          const subject = `${inviter.display_name} invites you`
          mail.send({ to: invitation.email, subject, text: 'Open the link to make your account.', token, path })
        }
        // Slashes at the end of the base are cut because `path` brings its own. Without a public
        // URL the answer has no `url`, only the token.
        const url = settings.public_url && settings.public_url.replace(/\/+$/, '') + path
        return { invite: view(invitation), ...(url && { url }), token, mail_sent: invitation.email !== undefined }
      },
    },
    '/me/invites/{invite_id}': {
      delete({ session, path }) {
        // Checks less than making an invite does, so members can still revoke their own after
        // invites by members were turned off.
        adultsOnly(session)
        revoke(madeBy(session), path.invite_id)
      },
    },
  }
}
