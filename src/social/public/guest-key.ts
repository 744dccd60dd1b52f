import { local } from '#core/plain/storage.ts'
import { guestApi } from './api.ts'

const nameOf = (token: string) => `orvan.guest.${token}`

/** By token. Where the browser stores nothing, a key lasts as long as the page. */
const inMemory = new Map<string, string>()

/** The stored session key of a link, or the empty text. A value is stored first; null removes it. */
export function guestKey(token: string, value?: string | null): string {
  if (value || value === null) local.set(nameOf(token), value)
  return local.get(nameOf(token)) ?? ''
}

export const knownGuestKey = (token: string): string => inMemory.get(token) || guestKey(token)

/** The key for the next call. Tabs take turns, so that two of them do not count as two viewers. */
export async function ensureGuestKey(token: string, pin: string): Promise<string> {
  async function obtain() {
    const key = knownGuestKey(token) || (await guestApi(token).open(pin)).key
    if (!knownGuestKey(token)) guestKey(token, key)
    inMemory.set(token, key)
    return key
  }
  // Pages on plain HTTP have no locks.
  return navigator.locks ? await navigator.locks.request(nameOf(token), obtain) : obtain()
}

/** The server refused the key that this page used. Another tab may have stored its successor by now. */
export function forgetGuestKey(token: string): void {
  if (guestKey(token) === inMemory.get(token)) guestKey(token, null)
  inMemory.delete(token)
}
