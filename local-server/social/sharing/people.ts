/*
 * Builds the handlers through which an administrator lists, removes, suspends and edits accounts.
 * A handler for one account first resolves it through `find`, `other` or `member`, which refuse by
 * throwing before anything has changed. The changes are then made on the very account objects that
 * the household holds, so they need no separate save here. Removing and suspending also run
 * `shutOut`, while a new role or share is announced to the account through the hub.
 */
import type { PeopleExchanges } from '#social/sharing/exchanges.ts'
import type { AdminUser } from '#social/sharing/records.ts'
import { checkEmail, checkNewEmail, insist } from '../../accounts/checks.ts'
import type { Invitations } from '../../accounts/sign-in/invitations.ts'
import type { AccountState } from '../../accounts/state.ts'
import type { Requests } from '../../discover/requests.ts'
import { absent, type Call, type Handlers, invalid, refuse } from '../../handlers.ts'
import { type Household, iso } from '../../household.ts'
import { page } from '../../library/pages.ts'
import { readShare } from './shares.ts'

type AboutAccount = Pick<Call<{ path: { account_id: string } }>, 'path' | 'session'>

/**
 * Leaves the share out for an administrator even when one is stored, because the role handler
 * changes only the role and keeps the share. An account that was never active has no
 * `last_active_at` key at all.
 */
function userView(account: AccountState): AdminUser {
  const { id, email, display_name, role, suspended, last_active_at, profiles, devices, share } = account
  return {
    id,
    email,
    display_name,
    role,
    suspended,
    ...(last_active_at !== undefined && { last_active_at: iso(last_active_at) }),
    profiles: profiles.map(({ name }) => name),
    device_count: devices.length,
    ...(share && role !== 'admin' && { share }),
  }
}

/** What an administrator does to the accounts of others. */
export function peopleHandlers(
  household: Household,
  invitations: Invitations,
  requests: Requests,
): Handlers<PeopleExchanges> {
  const { accounts, hub, mail, sessions } = household

  const find = ({ path }: AboutAccount) => accounts.get(path.account_id) ?? absent()

  /** Nobody locks themselves out, so an administrator always remains. */
  function other(call: AboutAccount): AccountState {
    const account = find(call)
    if (account !== call.session.account) return account
    // From here on the caller has named their own account, so the call is refused in any case. The
    // count only picks the reason: one active administrator gives `last_admin`, two or more give
    // `own_account`.
    const admins = [...accounts.values()].filter(({ role, suspended }) => role === 'admin' && !suspended)
    throw refuse(409, admins.length === 1 ? 'last_admin' : 'own_account')
  }

  // Keeps sign-in, e-mail and share of administrators out of reach: another administrator has to
  // make them a member first.
  function member(call: AboutAccount): AccountState {
    const account = find(call)
    if (account.role === 'admin') throw refuse(409, 'admin_account')
    return account
  }

  /** An open invite of their own would be a way back in. */
  function shutOut(account: AccountState): void {
    sessions.endAll(account.id)
    for (const invitation of invitations.all) {
      // Invitations in another state stay as they are. The inviter is compared as an object, so
      // this still works after the delete handler has taken the account out of the map.
      if (invitation.inviter === account && invitation.status === 'pending') invitation.status = 'revoked'
    }
  }

  function tell(to: string, subject: string, text: string): void {
    // Without configured mail the notice is dropped silently and the change it tells of still
    // stands.
    if (mail.configured) mail.send({ to, subject, text })
  }

  const accessChanged = ({ id }: AccountState) => hub.send(id, { type: 'library.index_changed' })

  return {
    '/admin/users': {
      get: ({ query }) =>
        page([...accounts.values()].map(userView), ({ id }) => id, query.number('limit') ?? 100, query.text('cursor')),
    },
    '/admin/users/{account_id}': {
      delete(call) {
        const account = other(call)
        const typed = call.query.text('confirm_email') ?? ''
        if (typed.toLowerCase() !== account.email.toLowerCase()) throw invalid({ '/confirm_email': 'mismatch' })
        accounts.delete(account.id)
        requests.forget(account.id)
        shutOut(account)
      },
    },
    '/admin/users/{account_id}/suspend': {
      post(call) {
        const account = other(call)
        account.suspended = true
        shutOut(account)
      },
    },
    '/admin/users/{account_id}/unsuspend': {
      post(call) {
        // Only the flag is reset: the sessions ended and the invitations revoked by the suspension
        // do not come back.
        find(call).suspended = false
      },
    },
    '/admin/users/{account_id}/restore-sign-in': {
      post(call) {
        const account = member(call)
        delete account.password
        account.signin_code = false
        account.password_signin = true
        sessions.endAll(account.id)
        tell(account.email, 'Your sign-in was restored', 'Use "Forgot password?" to choose a new password.')
      },
    },
    '/admin/users/{account_id}/email': {
      put(call) {
        const account = member(call)
        const { email } = call.body
        // An address that already leads to this account gets the plain check and keeps its
        // verification. Any other must also pass as new, which fails when somebody else has it.
        const stays = household.accountByEmail(email) === account
        insist(stays ? checkEmail('/email', email) : checkNewEmail('/email', email, household))
        // The notice goes to the old address, so it is kept before the assignment overwrites it.
        const before = account.email
        account.email = email.trim()
        if (!stays) {
          account.email_verified = false
          account.email_change = undefined
          tell(before, 'Your e-mail was changed', `An administrator changed it to ${account.email}.`)
        }
        return userView(account)
      },
    },
    '/admin/users/{account_id}/role': {
      put(call) {
        const account = other(call)
        const { role } = call.body
        if (role !== 'admin' && role !== 'member') throw invalid({ '/role': 'invalid' })
        account.role = role
        accessChanged(account)
        return userView(account)
      },
    },
    '/admin/users/{account_id}/share': {
      put(call) {
        const account = member(call)
        account.share = readShare(call.body)
        accessChanged(account)
        return account.share
      },
    },
  }
}
