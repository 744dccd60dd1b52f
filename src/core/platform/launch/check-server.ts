import { CLIENT } from '../../app/server.ts'
import { withDeadline } from '../../plain/deadline.ts'
import { type Fetch, META_PATH, metaOf, normaliseRoot } from '../native/address-check.ts'
import { hostOf, trimSlashes } from '../native/roots.ts'

export type CheckFault = 'address' | 'unreachable' | 'not_orvan'

export class ServerCheckError extends Error {
  override name = 'ServerCheckError'
  readonly reason: CheckFault

  constructor(reason: CheckFault) {
    super(`server check: ${reason}`)
    this.reason = reason
  }
}

export interface FoundServer {
  root: string
  id: string
  version: string
  /** The host, with its port. */
  name: string
}

/** A bare name means https. */
function typedRoot(text: string): string | undefined {
  const typed = text.trim()
  if (!trimSlashes(typed)) return
  return normaliseRoot(/^[a-z]+:\/\//i.test(typed) ? typed : `https://${typed}`)
}

/** The address itself and all above it: copied from a browser, it is that of a page inside the application. */
const rootsFrom = (address: string): string[] =>
  address === new URL(address).origin ? [address] : [address, ...rootsFrom(address.slice(0, address.lastIndexOf('/')))]

async function serverAtRoot(root: string, fetch: Fetch): Promise<FoundServer> {
  const headers = { 'X-Orvan-Client': CLIENT, Accept: 'application/json' }
  const meta = await withDeadline(async (signal) =>
    metaOf(await fetch(root + META_PATH, { credentials: 'omit', headers, signal })),
  ).catch(() => {
    throw new ServerCheckError('unreachable')
  })
  if (!meta) throw new ServerCheckError('not_orvan')
  return { root, id: meta.instance_id, version: meta.version, name: hostOf(root) }
}

/** Looks for an Orvan server at what the user typed or copied; fails with `ServerCheckError`. */
export async function checkServer(text: string, fetch: Fetch = globalThis.fetch): Promise<FoundServer> {
  const root = typedRoot(text)
  if (!root) throw new ServerCheckError('address')
  // Asked all at once: a server that does not answer would take its time for each.
  const asked = rootsFrom(root).map((each) => serverAtRoot(each, fetch).catch((error: ServerCheckError) => error))
  const outcomes = await Promise.all(asked)
  const found = outcomes.find((outcome) => 'root' in outcome)
  if (found) return found
  throw /[?#]/.test(text) ? new ServerCheckError('address') : outcomes[0]
}
