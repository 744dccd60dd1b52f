import type { MiddlewareHandler } from 'hono'

/** A server that has moved: its old address redirects everything, preflights too. */
export function createMove(base: string) {
  let root: string | undefined

  const redirects: MiddlewareHandler = async ({ req }, next) => {
    if (!root || req.url.startsWith(`${root}/`)) return next()
    const { pathname, search } = new URL(req.url)
    return new Response(null, {
      status: 307,
      headers: { Location: root + pathname.slice(base.length) + search, 'Access-Control-Allow-Origin': '*' },
    })
  }

  return {
    redirects,
    /** Every other address leads to this root from now on; without one the move is taken back. */
    moveTo(to?: string) {
      root = to
    },
  }
}
