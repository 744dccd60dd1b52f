/*
 * Creates accounts for people who hold an invitation. A token is turned into a ticket, which says
 * what address applies and whether it still has to be proven; proving mails a second code that
 * leads to the same invitation. Sign-up by password or passkey goes through admit() and then
 * accept(), which stores the account and uses the invitation up. Tickets are looked up afresh in
 * each request, so an invitation used or revoked in between is refused.
 */
import type { InviteExchanges } from '#accounts/exchanges.ts'
import type { Share } from '#accounts/records.ts'
import { type Handlers, refuse } from '../../handlers.ts'
import { type Household, iso } from '../../household.ts'
import { checkName, checkNewEmail, checkPassword, insist } from '../checks.ts'
import { normalizeCode, showCode } from '../links.ts'
import { newPasskey } from '../passkeys/passkeys.ts'
import { newProfile } from '../profiles.ts'
import { keepSecret, randomId, randomLetters } from '../secrets.ts'
import type { AccountState } from '../state.ts'
import type { Tools } from '../tools.ts'
import { signIn } from './sign-in.ts'

/**
 * The object is shared by the list, the mailed codes and the tickets, so a change of status shows
 * through all of them at once.
 */
export interface Invitation {
  id: string
  token: string
  inviter: AccountState
  share: Share
  /** Only this address may join with it. */
  email?: string
  /** The address has to be proven first. */
  verify_address: boolean
  locale?: 'en' | 'ru'
  created_at: number
  expires_at: number
  status: 'pending' | 'used' | 'revoked'
}

/** An invitation for whoever holds its token, or the code mailed to a proven address. */
interface Ticket {
  invitation: Invitation
  /**
   * Undefined when the invitation names no address and none was proven; the guest then types one.
   */
  email: string | undefined
  verify_address: boolean
}

export interface Invitations {
  readonly all: Invitation[]
  add(invitation: Omit<Invitation, 'id' | 'status'>): Invitation
  /** Refuses what cannot be used any more. */
  find(token: string): Ticket
  /** Mails a second token to an address, which proves it. */
  prove(token: string, email: string): void
  /** Uses the invitation up for a new account. */
  accept(ticket: Ticket, fields: Pick<AccountState, 'email' | 'display_name'> & Partial<AccountState>): AccountState
}

/**
 * The given fields are spread last and win over the defaults, including id and email_verified.
 */
export const newAccount = (
  fields: Pick<AccountState, 'email' | 'display_name'> & Partial<AccountState>,
): AccountState => ({
  id: randomId(),
  email_verified: true,
  role: 'member',
  suspended: false,
  password_signin: true,
  signin_code: false,
  profiles: [],
  devices: [],
  passkeys: [],
  identities: [],
  ...fields,
})

export function createInvitations({ accounts, mail, now }: Household): Invitations {
  const all: Invitation[] = []
  // Keyed by the plain code without the formatting of showCode(), which is why find() normalizes
  // its input first.
  const proven = new Map<string, { invitation: Invitation; email: string; expires_at: number }>()

  const invitations: Invitations = {
    all,
    add(fields) {
      const invitation: Invitation = { ...fields, id: randomId(), status: 'pending' }
      all.push(invitation)
      return invitation
    },
    find(token) {
      // Two kinds of token arrive here: a mailed code, looked up in normalized form, or the
      // invitation's own token, compared exactly as given.
      const code = proven.get(normalizeCode(token))
      const invitation = code && code.expires_at > now() ? code.invitation : all.find((each) => each.token === token)
      if (!invitation) throw refuse(404, 'not_found')
      // The status becomes part of the error code: "used" gives invite_used, "revoked" gives
      // invite_revoked.
      if (invitation.status !== 'pending') throw refuse(410, `invite_${invitation.status}`)
      // The invitation has its own expiry beside the hour of a mailed code, so a fresh code
      // doesn't prolong it.
      if (invitation.expires_at < now()) throw refuse(410, 'invite_expired')
      return {
        invitation,
        email: code?.email ?? invitation.email,
        verify_address: !code && invitation.verify_address,
      }
    },
    prove(token, email) {
      mail.require()
      // Looked up before anything is sent, so an invitation that can't be used causes no mail.
      const { invitation } = invitations.find(token)
      const code = randomLetters(12)
      proven.set(code, { invitation, email, expires_at: now() + 3_600_000 })
      mail.send({
        to: email,
        subject: 'Join Orvan',
        text: `Open the link to finish joining, or enter the code ${showCode(code)}.`,
        code: showCode(code),
        token: code,
        path: `/invite?token=${code}`,
      })
    },
    accept({ invitation, email }, fields) {
      // An address from the ticket counts as verified, a typed one doesn't. Fields come last, so a
      // caller with its own email_verified overrides this. The share is cloned so that later
      // changes to the account leave the invitation as it was.
      const account = newAccount({
        share: structuredClone(invitation.share),
        email_verified: email !== undefined,
        profiles: [newProfile({ name: fields.display_name, color: '#6c8cff' })],
        ...fields,
      })
      accounts.set(account.id, account)
      // Every other code mailed for this invitation now ends in invite_used.
      invitation.status = 'used'
      return account
    },
  }
  return invitations
}

export function invitationHandlers(
  { household, ceremonies }: Tools,
  invitations: Invitations,
): Handlers<InviteExchanges> {
  const { now } = household

  /** The ticket and the address of a sign-up, once both may be used. */
  function admit(token: string, typed: string | undefined, display_name: string) {
    const ticket = invitations.find(token)
    if (ticket.verify_address) throw refuse(403, 'invite_address_unverified')
    // The ticket's address beats a typed one, so a guest can't swap the address that was invited
    // or proven. With neither, the empty string goes on to the check.
    const email = ticket.email ?? typed?.trim() ?? ''
    insist(checkNewEmail('/email', email, household), checkName('/display_name', display_name))
    return { ticket, email, display_name: display_name.trim() }
  }

  return {
    '/invites/{token}': {
      get({ path }) {
        const { invitation, email, verify_address } = invitations.find(path.token)
        return {
          inviter: { display_name: invitation.inviter.display_name },
          expires_at: iso(invitation.expires_at),
          ...(email && { email_hint: email }),
          verify_address,
          share: invitation.share,
        }
      },
      async post({ path, body }) {
        const { ticket, email, display_name } = admit(path.token, body.email, body.display_name)
        insist(checkPassword('/password', body.password))
        const password = await keepSecret(body.password)
        return { email: invitations.accept(ticket, { email, display_name, password }).email }
      },
    },
    '/invites/{token}/address': {
      post({ path, body }) {
        insist(checkNewEmail('/email', body.email, household))
        invitations.prove(path.token, body.email.trim())
      },
    },
    '/invites/{token}/passkey/start': {
      post({ path, body, root }) {
        const { email, display_name } = admit(path.token, body.email, body.display_name)
        // The id made here comes back as owner.id at the finish and becomes the account's id, so
        // the passkey and the account agree on it.
        return ceremonies.create(root, { id: randomId(), email, display_name, passkeys: [] })
      },
    },
    '/invites/{token}/passkey/finish': {
      post(call) {
        const { path, body, headers, root } = call
        const { owner, key } = ceremonies.created(body, root)
        // Admitted a second time because the invitation may have been used or have run out during
        // the ceremony. The address is the one from the start, not from this body.
        const { ticket, email, display_name } = admit(path.token, owner.email, body.display_name)
        // No session exists yet: the sign-in follows only after the account is stored.
        const origin = { added_at: now(), session: undefined }
        const passkey = newPasskey(key, body.credential, { name: body.name, headers, root, origin })
        const account = invitations.accept(ticket, { id: owner.id, email, display_name, passkeys: [passkey] })
        return signIn(household, call, account, 'passkey')
      },
    },
  }
}
