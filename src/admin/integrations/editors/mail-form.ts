/*
 * Turns saved mail settings into a form and the form back into a request body. `mailForm` fills
 * each gap with a default, so the inputs have a value from the start, and `mailBody` picks the
 * fields that the chosen provider uses. Both take the saved settings, because `mailBody` needs
 * them to decide whether a typed secret goes along.
 */
import { noSecret, secretToSend } from '../frame/secret.ts'
import type { MailBody, MailSettings } from '../records.ts'

export type MailForm = ReturnType<typeof mailForm>

/** Mail that is off opens at the provider that is easiest to set up. */
export const mailForm = (saved?: MailSettings) => ({
  provider: (saved && saved.provider !== 'none' ? saved.provider : 'resend') as MailSettings['provider'],
  name: saved?.sender_name ?? '',
  address: saved?.sender_address ?? '',
  replyTo: saved?.reply_to ?? '',
  host: saved?.host ?? '',
  port: String(saved?.port ?? 587),
  security: saved?.security ?? 'starttls',
  username: saved?.username ?? '',
  domain: saved?.domain ?? '',
  secret: noSecret(),
})

/** The stored credential is the saved provider's. */
export const mailSecretStored = ({ provider }: MailForm, saved?: MailSettings): boolean =>
  saved?.provider === provider && saved.secret_set

export function mailBody(form: MailForm, saved?: MailSettings): MailBody {
  const { provider, security } = form
  // `mailForm` does not yield `none`, so this serves a form that was switched to it later; the
  // other fields are then not sent.
  if (provider === 'none') return { provider }
  const secret = secretToSend(form.secret, mailSecretStored(form, saved))
  const sender = {
    provider,
    sender_name: form.name.trim(),
    sender_address: form.address.trim(),
    reply_to: form.replyTo.trim(),
  }
  // Spreading false or undefined adds no key, so `domain` appears for `mailgun` alone and
  // `api_key` only with a secret to send.
  if (provider !== 'smtp') {
    return {
      ...sender,
      ...(provider === 'mailgun' && { domain: form.domain.trim() }),
      ...(secret && { api_key: secret }),
    }
  }
  // Blank text is ruled out first because `Number('')` is 0. Blank and `25x` both become null, `
  // 587 ` becomes 587.
  const port = form.port.trim() && Number.isFinite(Number(form.port)) ? Number(form.port) : null
  const server = { host: form.host.trim(), port, security, username: form.username.trim() }
  return { ...sender, ...server, ...(secret && { password: secret }) }
}
