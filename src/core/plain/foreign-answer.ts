/** Whether an answer came from something between the page and this server: a login portal, a proxy, another origin. */
export function isForeignTo(server: string, response: Response): boolean {
  if (response.type === 'opaque' || response.type === 'opaqueredirect') return true
  if (response.url && new URL(response.url).origin !== new URL(server).origin) return true
  return (response.headers.get('content-type') ?? '').includes('text/html')
}
