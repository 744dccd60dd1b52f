/*
 * Answers the signed-in person's requests to rename themselves, change their picture or delete
 * their account. Changes are written straight into the account object that the session holds, and
 * the answer is a view built from it afterwards. Each change first passes `adultsOnly`, and
 * refusals are thrown before anything is written.
 */
import type { AccountExchanges } from '#accounts/exchanges.ts'
import type { Account } from '#accounts/records.ts'
import { type Handlers, refuse } from '../handlers.ts'
import { adultsOnly, checkName, insist } from './checks.ts'
import { pictureResponse, readPicture } from './pictures.ts'
import type { Tools } from './tools.ts'
import { accountView } from './views.ts'

/** The picture is read by image elements, not through the typed client. */
interface PictureExchange {
  '/me/avatar': { get: { answer: Response } }
}

type Exchanges = Pick<AccountExchanges, '/me/profile' | '/me/avatar' | '/me/deletion'> & PictureExchange

export function accountHandlers({ household, proofs }: Tools): Handlers<Exchanges> {
  const { accounts, now, sessions, settings } = household
  return {
    '/me/profile': {
      put({ session, body, root }): Account {
        adultsOnly(session)
        insist(checkName('/display_name', body.display_name))
        session.account.display_name = body.display_name.trim()
        return accountView(session, root, settings)
      },
    },
    '/me/avatar': {
      // Reading stays open to a kids profile; only changes are barred.
      get: ({ session }) => pictureResponse(session.account.picture),
      async put({ session, body, root }) {
        adultsOnly(session)
        // The assignment waits for `readPicture`, so a picture that fails to read leaves the old
        // one in place.
        session.account.picture = await readPicture(body, now())
        return accountView(session, root, settings)
      },
      delete({ session, root }) {
        adultsOnly(session)
        session.account.picture = undefined
        return accountView(session, root, settings)
      },
    },
    '/me/deletion': {
      async post(call) {
        const { account } = call.session
        const { confirm_email, password, passkey } = call.body
        adultsOnly(call.session)
        const matches = confirm_email?.trim().toLowerCase() === account.email.toLowerCase()
        insist(matches ? {} : { '/confirm_email': 'mismatch' })
        await proofs.require(call, { password, passkey })
        // Suspended admins do not count: with one active and one suspended, the active one is
        // refused.
        const admins = [...accounts.values()].filter(({ role, suspended }) => role === 'admin' && !suspended)
        if (admins.length === 1 && admins[0] === account) throw refuse(409, 'last_admin')
        accounts.delete(account.id)
        sessions.endAll(account.id)
      },
    },
  }
}
