/*
 * Holds the mail settings and their secret, and checks, tries out and saves new ones. Callers run
 * check first for the form of the fields, then works or test for the provider's answer, and save
 * last, as save itself checks nothing.
 */
import type { MailBody, MailSettings, MailTest } from '#admin/integrations/records.ts'
import { checkEmail, insist } from '../../accounts/checks.ts'
import type { Household } from '../../household.ts'
import { mailRefusal } from './samples.ts'

export type Delivery = ReturnType<typeof createDelivery>

/**
 * Takes whole numbers from 1 to 65535; a port sent as the text `587` is refused.
 */
const isPort = (port: unknown) => Number.isInteger(port) && Number(port) > 0 && Number(port) < 65_536

/** How mail leaves the server. */
export function createDelivery({ mail }: Household) {
  let saved: Omit<MailSettings, 'secret_set'> = { provider: 'none' }
  // Kept apart from the saved settings, so that settings() can tell whether there is one without
  // giving it out.
  let secret: string | undefined

  /** The saved one serves only the provider it was saved for. */
  const secretOf = (body: Pick<MailBody, 'provider' | 'api_key' | 'password'>) =>
    body.api_key ?? body.password ?? (body.provider === saved.provider ? secret : undefined)

  /** `sender` names the field of the sender's address, which the wizard calls otherwise. */
  function check(body: MailBody, sender: string): void {
    if (body.provider === 'none') return
    const smtp = body.provider === 'smtp'
    insist(
      checkEmail(sender, body.sender_address),
      smtp && !body.host ? { '/host': 'required' } : {},
      smtp && !isPort(body.port) ? { '/port': 'invalid' } : {},
      body.provider === 'mailgun' && !body.domain ? { '/domain': 'required' } : {},
    )
  }

  const settings = (): MailSettings => ({ ...saved, secret_set: !!secret })

  return {
    settings,
    check,
    secretOf,
    // `none` is let through first, because mailRefusal would refuse it for want of a secret.
    works: (body: MailBody) => body.provider === 'none' || !mailRefusal(body, secretOf(body)),
    /** Sends a message with these settings, saved or not. */
    test(body: MailBody, to: string): MailTest {
      const refusal = mailRefusal(body, secretOf(body))
      if (refusal) {
        const connection = { ok: false, reason: refusal.reason, message_key: 'setup.email.failed' }
        return { connection, ...(refusal.words && { provider_error: refusal.words }) }
      }
      mail.deliver({ to, subject: 'A test message', text: `Mail from ${body.sender_address} arrives.` })
      return { connection: { ok: true, reason: 'ok', message_key: 'setup.email.sent' } }
    },
    save(body: MailBody): MailSettings {
      const { api_key: _key, password: _password, port, ...fields } = body
      // Must run before saved is replaced, as secretOf compares the new provider with the old.
      // Saving mailgun again without a key keeps the key; changing to smtp without a password
      // leaves no secret.
      secret = body.provider === 'none' ? undefined : secretOf(body)
      saved = { ...fields, ...(port && { port }) }
      // The flag is shared through the household, where the integrations overview reads it.
      mail.configured = body.provider !== 'none'
      return settings()
    },
  }
}
