import type { Middleware } from 'openapi-fetch'

/** What a call says of itself; from its address the client could only guess. */
interface Traits {
  /** Its 401 refuses the password or proof that it carries; `sometimes` it carries one, and the refusal's code tells. */
  proof?: 'always' | 'sometimes'
  /** Its answer signs in: an app asks for tokens in it, where a browser gets its cookie. */
  signsIn?: true
  timeoutMs?: number
  /** Somebody waits for it, so without a network it fails instead of waiting, too. */
  atOnce?: true
}

const known = new WeakMap<Request, Traits>()

export const traitsOf = (request: Request): Traits => known.get(request) ?? {}

/** For a copy of a request, which has lost them. */
export function keepTraits(copy: Request, original: unknown): Request {
  const traits = original instanceof Request && known.get(original)
  if (traits) known.set(copy, traits)
  return copy
}

const saying = (traits: Traits): { middleware: Middleware[] } => ({
  middleware: [{ onRequest: ({ request }) => void known.set(request, traits) }],
})

/** Options of a call whose password, code or proof may be refused without ending the sign-in. */
export const withProof = saying({ proof: 'always' })
export const perhapsWithProof = saying({ proof: 'sometimes' })
/** Options of a call that signs in. */
export const signingIn = saying({ proof: 'always', signsIn: true })

/** Options of a call for which the server needs longer than for others. */
export const within = (timeoutMs: number) => saying({ timeoutMs })

/** Options of a read that must not wait for the network to come back. */
export const atOnce = saying({ atOnce: true })
