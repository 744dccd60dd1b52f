/*
 * Moves an account to a new e-mail address in two steps: a request stores the pending change and
 * mails two links, one to the new address to confirm and one to the current address to object.
 * Confirming and reporting go by the mailed token and use no session, so the links work in another
 * browser too. The pending change and the confirm_email token belong together and are cleared
 * together, while the report token outlives a confirmation.
 */
import type { AccountExchanges, RecoveryExchanges } from '#accounts/exchanges.ts'
import { type Handlers, refuse } from '../handlers.ts'
import { iso } from '../household.ts'
import { adultsOnly, checkEmail, insist } from './checks.ts'
import type { AccountState } from './state.ts'
import type { Tools } from './tools.ts'

type Exchanges = Pick<
  AccountExchanges & RecoveryExchanges,
  '/me/email' | '/auth/email/change/confirm' | '/auth/email/change/report'
>

/**
 * One day, the same as the life of a confirm_email link in links.ts (24 × 3,600,000), so the
 * pending change and its token run out together.
 */
const LIFE_MS = 86_400_000

/** A change of address applies once the new address has confirmed it; the old one may object. */
export function emailHandlers({ household, links, proofs }: Tools): Handlers<Exchanges> {
  const { accountByEmail, mail, notify, now, sessions } = household
  /** Where the link to object went; the account's address may be another by the time it is used. */
  const warned = new WeakMap<AccountState, string>()

  // Leaves the report_email token alone, so the old address can still object after the change was
  // withdrawn or confirmed.
  function cancel(account: AccountState): void {
    account.email_change = undefined
    links.drop('confirm_email', account)
  }

  return {
    '/me/email': {
      get({ session }) {
        const { account } = session
        // An expired change may still sit on the account, so it is compared with the clock below
        // and left out of the answer once its time has passed.
        const { email_change: change } = account
        return {
          password: account.password !== undefined,
          passkey: account.passkeys.length > 0,
          fresh_sign_in: proofs.isFresh(session),
          mail_configured: mail.configured,
          ...(change &&
            change.expires_at > now() && {
              pending: { new_email: change.new_email, expires_at: iso(change.expires_at) },
            }),
        }
      },
      async post(call) {
        const { account } = call.session
        const { new_email = '', password, passkey } = call.body
        adultsOnly(call.session)
        mail.require()
        insist(
          checkEmail('/new_email', new_email),
          new_email.trim().toLowerCase() === account.email.toLowerCase() ? { '/new_email': 'invalid' } : {},
        )
        // Comes before the first write, so a failed proof leaves an earlier pending change and its
        // links as they were.
        await proofs.require(call, { password, passkey })
        const wanted = new_email.trim()
        account.email_change = { new_email: wanted, expires_at: now() + LIFE_MS }
        // Issuing drops the account's earlier token of the same kind, so after two requests just
        // the latest pair of links works.
        const confirm = links.issue('confirm_email', account)
        const report = links.issue('report_email', account)
        warned.set(account, account.email)
        mail.send({
          to: wanted,
          subject: 'Confirm your new e-mail',
          text: 'Open the link to sign in with this address from now on.',
          token: confirm,
          path: `/email-change/confirm?token=${confirm}`,
        })
        mail.send({
          to: account.email,
          subject: 'Your e-mail is about to change',
          text: `Somebody asked to change it to ${wanted}. If it was not you, report it.`,
          token: report,
          path: `/email-change/report?token=${report}`,
        })
        return { new_email: wanted }
      },
      delete({ session }) {
        cancel(session.account)
      },
    },
    '/auth/email/change/confirm': {
      post({ body }) {
        const account = links.take('confirm_email', body.token)
        // Has to be read before cancel, which clears the pending change.
        const wanted = account.email_change?.new_email ?? account.email
        cancel(account)
        // Looked up at confirmation because another account may have come to use the address since
        // the request. The token and the pending change are spent by then, so a refusal means
        // asking again.
        const owner = accountByEmail(wanted)
        if (owner && owner !== account) throw refuse(409, 'email_taken')
        account.email = wanted
        account.email_verified = true
      },
    },
    '/auth/email/change/report': {
      post({ body }) {
        // The token is bound to the account and not to an address. After a confirmation
        // account.email is already the new one, which is why the admins get both addresses.
        const account = links.take('report_email', body.token)
        cancel(account)
        sessions.endAll(account.id)
        notify('admins', 'account.email_change_reported', {
          reported_email: warned.get(account),
          current_email: account.email,
        })
      },
    },
  }
}
