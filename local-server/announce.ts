import type { LocalServer } from './server.ts'

/** Where to click, whom to sign in as, and what opens without signing in. */
export function announce(url: string, { people, links }: LocalServer): void {
  const width = Math.max(...people.map(({ email }) => email.length))
  console.log(`
  Orvan  ${url}
  Mail   ${url}m/mail

${people.map(({ email, password = '–', about }) => `  ${email.padEnd(width)}  ${password.padEnd(14)}  ${about}`).join('\n')}

${links.map(({ token, about }) => `  ${url}p/${token.padEnd(14)}  ${about}`).join('\n')}
`)
}

/** The same for a server that nobody has set up. */
export function announceSetup(url: string, token: string): void {
  console.log(`
  Orvan        ${url}
  Mail         ${url}m/mail
  Setup token  ${token}
`)
}

/** Where a stand-in shell shows the application, and what to answer when it asks for a server. */
export function announceApp(url: string, server: string): void {
  console.log(`  The app         ${url}
  Server address  ${server}
`)
}
