import { checkAddress, type Fetch, normaliseRoot } from '../native/address-check.ts'
import { ONLY_SERVER, rootOf } from '../native/roots.ts'
import type { SavedServer } from '../platform.ts'

export type AddressOffer = { kind: 'moved'; from: string; to: string } | { kind: 'foreign'; from: string }

/** What to tell the user about the saved address; nothing while it is good, or does not answer. */
export async function addressOffer(server: SavedServer, fetch: Fetch): Promise<AddressOffer | undefined> {
  const from = normaliseRoot(rootOf(server)) ?? rootOf(server)
  const verdict = await checkAddress(from, fetch, { savedId: server.id === ONLY_SERVER ? undefined : server.id })
  if (verdict.state === 'moved') return { kind: 'moved', from, to: verdict.to }
  return verdict.state === 'foreign' ? { kind: 'foreign', from } : undefined
}
