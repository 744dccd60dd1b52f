/*
 * Resets a forgotten password by mail and confirms e-mail addresses. A reset takes three requests:
 * the first mails a link or a code, the second lists the sign-in methods added lately, and the
 * third sets the password once the client has decided about each of them. The last two work
 * without a session and know the account by its token alone.
 */
import type { RecoveryExchanges } from '#accounts/exchanges.ts'
import type { ResetMethod } from '#accounts/records.ts'
import { type Handlers, refuse } from '../handlers.ts'
import { iso } from '../household.ts'
import { checkPassword, insist } from './checks.ts'
import { showCode } from './links.ts'
import { keepSecret } from './secrets.ts'
import type { AccountState, Origin } from './state.ts'
import type { Tools } from './tools.ts'

type Exchanges = Pick<
  RecoveryExchanges,
  | '/auth/password/reset'
  | '/auth/password/reset/methods'
  | '/auth/password/reset/confirm'
  | '/auth/email/verify'
  | '/auth/email/verify/resend'
>

/**
 * Fourteen days. A method exactly that old is no longer listed, as the comparison is strict.
 */
const LATELY_MS = 14 * 86_400_000

export function recoveryHandlers({ household, links }: Tools): Handlers<Exchanges> {
  const { accountByEmail, mail, now, sessions, settings } = household

  /** The sign-in methods added lately: whoever took over an account may have left one. */
  function methodsOf(account: AccountState): ResetMethod[] {
    const recent = ({ origin }: { origin: Origin }) => now() - origin.added_at < LATELY_MS
    // Tells when a method was added and, if the session that added it is known, from which device
    // and address and whether that session still runs.
    const from = ({ added_at, session }: Origin) => ({
      added_at: iso(added_at),
      ...(session && {
        device: session.device.name,
        ip: session.ip,
        origin: session.ended ? ('ended_session' as const) : ('live_session' as const),
      }),
    })
    // A provider's name serves as its id here, and the confirming request has to send back the
    // same ids.
    return [
      ...account.passkeys
        .filter(recent)
        .map(({ id, name, origin }) => ({ id, kind: 'passkey' as const, name, ...from(origin) })),
      ...account.identities.filter(recent).map(({ provider, display_name, origin }) => ({
        id: provider,
        kind: 'provider' as const,
        name: display_name,
        ...from(origin),
      })),
    ]
  }

  return {
    '/auth/password/reset': {
      post({ body }) {
        mail.require()
        const account = accountByEmail(body.email)
        // An unknown address gets the same empty answer as a known one, so the answer does not
        // tell whether there is an account.
        if (!account) return
        const subject = 'A new password for Orvan'
        // A link can only be built on a public address; without one the mail carries a code to
        // type in.
        if (settings.public_url) {
          const token = links.issue('reset', account)
          mail.send({
            to: account.email,
            subject,
            text: 'The link works for an hour.',
            token,
            path: `/reset-password?token=${token}`,
          })
        } else {
          const code = showCode(links.issue('reset', account, 'code'))
          mail.send({ to: account.email, subject, text: `Your code is ${code}. It works for an hour.`, code })
        }
      },
    },
    '/auth/password/reset/methods': {
      post({ body }) {
        const account = links.find('reset', body.token)
        // With drops_all set, confirming removes every passkey and provider, even those the client
        // asked to keep.
        return { items: methodsOf(account), drops_all: !account.email_verified }
      },
    },
    '/auth/password/reset/confirm': {
      async post({ body }) {
        const account = links.find('reset', body.token)
        insist(checkPassword('/password', body.password))
        // Each listed method must be named exactly once, as kept or as removed. Keeping b and
        // removing a gives 'a,b', which has to equal the sorted list. A passkey added since the
        // list was fetched, or one that has passed fourteen days meanwhile, makes them differ and
        // ends in a 409. That happens before the token is taken.
        const shown = [...body.keep_methods, ...body.remove_methods].sort()
        const listed = methodsOf(account).map(({ id }) => id)
        if (shown.join() !== listed.sort().join()) throw refuse(409, 'signin_methods_changed')
        links.take('reset', body.token)
        // Reads email_verified at the moment it is called, so both filters have to run before the
        // flag is set to true below. Methods older than fourteen days are not listed and stay if
        // the address was verified.
        const stays = (id: string) => account.email_verified && !body.remove_methods.includes(id)
        account.passkeys = account.passkeys.filter(({ id }) => stays(id))
        account.identities = account.identities.filter(({ provider }) => stays(provider))
        account.password = await keepSecret(body.password)
        // The mail arrived, so the address is the owner's.
        account.email_verified = true
        sessions.endAll(account.id)
      },
    },
    '/auth/email/verify': {
      post({ body }) {
        links.take('verify', body.token).email_verified = true
      },
    },
    '/auth/email/verify/resend': {
      post({ session: { account } }) {
        mail.require()
        const token = links.issue('verify', account)
        mail.send({
          to: account.email,
          subject: 'Confirm your e-mail',
          text: 'Earlier links no longer work.',
          token,
          path: `/verify-email?token=${token}`,
        })
      },
    },
  }
}
