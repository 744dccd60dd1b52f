import { serverBase } from '#core/app/server.ts'

/** The whole address of something that a guest plays or saves; throws for all that lies outside the guests' media. */
export function guestMediaUrl(address: string, base = serverBase()): string {
  const root = new URL(`${base}/`)
  const url = new URL(address, root)
  if (url.origin !== root.origin || !url.pathname.startsWith(`${root.pathname}m/g/`)) {
    throw new Error('invalid guest media URL')
  }
  return url.href
}
