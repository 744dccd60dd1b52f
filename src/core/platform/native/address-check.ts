import { withDeadline } from '../../plain/deadline.ts'
import { trimSlashes } from './roots.ts'

/* The lite front end bundles this too, so it keeps to what the oldest engines have. */

export const META_PATH = '/api/v1/meta'

export type Fetch = (url: string, init: RequestInit) => Promise<Response>

export type AddressVerdict =
  | { state: 'same'; id: string }
  | { state: 'moved'; to: string; id: string }
  | { state: 'foreign' }
  | { state: 'unreachable' }

/** Origin and path of an address to which a sign-in may be sent; nothing for any other text. */
export function normaliseRoot(text: string): string | undefined {
  try {
    const { protocol, hostname, username, password, origin, pathname } = new URL(text)
    const safe = protocol === 'https:' || (protocol === 'http:' && ['localhost', '127.0.0.1'].includes(hostname))
    return safe && !username && !password ? origin + trimSlashes(pathname) : undefined
  } catch {
    return
  }
}

export interface Meta {
  instance_id: string
  version: string
  public_url?: unknown
}

/** Nothing unless an Orvan server wrote the answer. Fails when the body breaks off, which says nothing about who did. */
export async function metaOf(answer: Response): Promise<Meta | undefined> {
  if (!answer.ok) return
  const text = await answer.text()
  try {
    const meta = JSON.parse(text)
    return typeof meta.instance_id === 'string' && typeof meta.version === 'string' ? meta : undefined
  } catch {
    return
  }
}

export interface Probe {
  id: string
  /** Where the server says it lives. */
  announced: string | undefined
  /** Where a redirect led. */
  landing: string | undefined
}

/** `fetch` must add no headers: they would need a preflight, and browsers refuse one that is redirected. */
export const probeMeta = (url: string, fetch: Fetch): Promise<Probe | 'foreign' | 'unreachable'> =>
  withDeadline(async (signal) => {
    const answer = await fetch(url, { credentials: 'omit', headers: { Accept: 'application/json' }, signal })
    if (answer.status >= 500 || answer.status === 429) return 'unreachable'
    const meta = await metaOf(answer)
    if (!meta) return 'foreign'
    const landed = answer.redirected && answer.url.endsWith(META_PATH)
    return {
      id: meta.instance_id,
      announced: typeof meta.public_url === 'string' ? normaliseRoot(meta.public_url) : undefined,
      landing: landed ? normaliseRoot(answer.url.slice(0, -META_PATH.length)) : undefined,
    }
  }).catch(() => 'unreachable')

const isPlain = (root: string) => root.startsWith('http:')

/** Whether a saved address still leads to its server, and whether that now lives elsewhere. */
export async function checkAddress(
  address: string,
  fetch: Fetch,
  { savedId }: { savedId?: string | undefined } = {},
): Promise<AddressVerdict> {
  const root = normaliseRoot(address) ?? address
  const found = await probeMeta(root + META_PATH, fetch)
  if (typeof found === 'string') return { state: found }
  const { id, announced, landing } = found
  if (savedId && savedId !== id) return { state: 'foreign' }

  const to = announced ?? landing
  if (!to || to === root || (isPlain(to) && !isPlain(root))) return { state: 'same', id }
  const there = to === landing ? found : await probeMeta(to + META_PATH, fetch)
  return typeof there === 'object' && there.id === id ? { state: 'moved', to, id } : { state: 'same', id }
}
