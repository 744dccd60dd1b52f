import { createPageClient } from '#core/api/client.ts'
import { serverBase } from '#core/app/server.ts'
import { offlineApi } from '../api.ts'

let shared: unknown

/** For work that nobody waits for: its failures neither declare the server lost nor are repeated. */
export function backgroundApi<C>(): C {
  shared ??= createPageClient(false)
  return shared as C
}

export const background = () => offlineApi(backgroundApi())

/** Always below the server's base, whatever the path looks like. */
export const serverUrl = (path: string): string => `${serverBase()}/${path.replace(/^\//, '')}`
