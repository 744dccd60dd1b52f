import type { BrowserContextOptions } from 'playwright-core'
import { MODE_KEY } from '#core/platform/launch/mode.ts'
import type { Shell } from '../local-server/native/index.ts'
import type { LocalServer } from '../local-server/server.ts'

/** Leaves a shell as if the account had been used in it before: its server saved, its tokens kept, a profile chosen. */
export async function signInto(shell: Shell, server: LocalServer, email: string): Promise<void> {
  const ask = async (method: string, path: string, body?: object, token?: string) => {
    const answer = await fetch(`${server.url}api/v1/${path}`, {
      method,
      headers: { 'Content-Type': 'application/json', ...(token && { Authorization: `Bearer ${token}` }) },
      body: body && JSON.stringify(body),
    })
    if (!answer.ok) throw new Error(`${path}: ${answer.status} ${await answer.text()}`)
    return answer.json().catch(() => undefined)
  }
  const password = server.people.find((person) => person.email === email)?.password
  const { tokens } = await ask('POST', 'auth/password/login', { email, password, token_delivery: 'bearer' })
  const { items } = await ask('GET', 'profiles', undefined, tokens.access_token)
  if (items.length > 0) {
    await ask('POST', `profiles/${items[0].id}/select`, {}, tokens.access_token)
    await ask('PUT', 'me/hints/bell', undefined, tokens.access_token)
  }
  shell.keep({ root: server.url.slice(0, -1), id: server.household.settings.instance_id, tokens })
}

/** A web view in which "connected" was chosen once; unlike an init script, it lets the page forget that again. */
export const connectedView = (shell: Shell): BrowserContextOptions['storageState'] => ({
  cookies: [],
  origins: [{ origin: new URL(shell.url).origin, localStorage: [{ name: MODE_KEY, value: 'connected' }] }],
})
