import { refuse } from './handlers.ts'

export interface Mail {
  to: string
  subject: string
  text: string
  /** A code to type. */
  code?: string
  /** What the link carries, and where it leads below the server's address. */
  token?: string
  path?: string
  sent_at: string
}

/** Where mail goes instead of into the world: people read it in the browser, tests through the control door. */
export interface Mailbox {
  /** Off as on a server whose administrator has not set up mail. */
  configured: boolean
  /** Newest first. */
  readonly mails: readonly Mail[]
  send(mail: Omit<Mail, 'sent_at'>): void
  /** Also while mail is not set up: a test message travels by settings that are not saved yet. */
  deliver(mail: Omit<Mail, 'sent_at'>): void
  /** Refuses while mail is not set up. */
  require(): void
}

export function createMailbox(now: () => number): Mailbox {
  const mails: Mail[] = []
  const mailbox: Mailbox = {
    configured: true,
    mails,
    send(mail) {
      mailbox.require()
      mailbox.deliver(mail)
    },
    deliver(mail) {
      mails.unshift({ ...mail, sent_at: new Date(now()).toISOString() })
    },
    require() {
      if (!mailbox.configured) throw refuse(409, 'mail_not_configured')
    },
  }
  return mailbox
}

const asText = (text: string) => text.replace(/[&<>"]/g, (sign) => `&#${sign.charCodeAt(0)};`)

const drawMail = ({ to, subject, text, path, sent_at }: Mail, root: string) => `<article>
<small>${asText(to)} · ${sent_at.slice(11, 16)} UTC</small>
<h2>${asText(subject)}</h2>
<p>${asText(text)}</p>
${path ? `<a href="${asText(root + path)}">${asText(root + path)}</a>` : ''}
</article>`

/** The mailbox as a page; its links lead to the server as the reader sees it. */
export const mailPage = (mails: readonly Mail[], root: string): string => `<!doctype html>
<html lang="en">
<meta charset="utf-8">
<meta name="viewport" content="width=device-width">
<title>Mail</title>
<style>
body { font: 16px/1.5 system-ui; max-width: 44rem; margin: 2rem auto; padding: 0 1rem; background: #131118; color: #eee }
article { border-top: 1px solid #fff2; padding: 1rem 0; overflow-wrap: anywhere }
h2 { font-size: 1.1rem; margin: 0 } p { margin: .3rem 0 } a { color: #9ab4ff } small { color: #aaa }
</style>
<h1>Mail</h1>
${mails.map((mail) => drawMail(mail, root)).join('') || '<p>Nothing was sent yet.</p>'}
</html>`
