import { trimSlashes } from '#core/platform/native/roots.ts'

/** What `httpsRoot` answers for an address without encryption. */
export const PLAIN_HTTP = 'http'

/** The server's root that a typed address means; nothing when it means none. */
export function httpsRoot(text: string): string | undefined {
  const typed = text.trim()
  if (/^http:/i.test(typed)) return PLAIN_HTTP
  try {
    const { protocol, origin, pathname } = new URL(/^[a-z][a-z\d+.-]*:\/\//i.test(typed) ? typed : `https://${typed}`)
    return protocol === 'https:' ? origin + trimSlashes(pathname) : undefined
  } catch {
    return
  }
}
