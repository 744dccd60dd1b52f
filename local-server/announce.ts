import type { LocalServer } from './server.ts'

/** Where to click and whom to sign in as. */
export function announce(url: string, people: LocalServer['people']): void {
  const width = Math.max(...people.map(({ email }) => email.length))
  console.log(`
  Orvan  ${url}
  Mail   ${url}m/mail

${people.map(({ email, password = '–', about }) => `  ${email.padEnd(width)}  ${password.padEnd(14)}  ${about}`).join('\n')}
`)
}
