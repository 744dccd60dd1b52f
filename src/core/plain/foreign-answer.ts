/** Whether an answer came from something between the page and this server: a login portal, a proxy, another origin. */
export function isForeignTo(server: string, response: Response): boolean {
  if (response.type === 'opaque' || response.type === 'opaqueredirect') return true
  if (response.url && new URL(response.url).origin !== new URL(server).origin) return true
  return (response.headers.get('content-type') ?? '').includes('text/html')
}

/** Whether a proxy says that the server behind it is away, in whatever words: the server itself answers in JSON. */
export const isProxyRefusal = ({ status, headers }: Response): boolean =>
  status >= 502 && status <= 504 && !(headers.get('content-type') ?? '').includes('json')
