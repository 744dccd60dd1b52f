import { API_PREFIX } from '#core/app/server.ts'
import type { Formatters } from '#core/ui/formatters.ts'
import type { PublicLink } from './records.ts'

/** Days that a link may live; shorter for one that guests can watch through. */
export const linkExpiryDays = [1, 7, 30, 90]
export const watchDays = [1, 7, 30]

const TWO_DAYS_MS = 2 * 86_400_000

/** Until when a link works: the day, and for its last two days the time as well. */
export function linkEnd(expires_at: string, { date, dateTime }: Pick<Formatters, 'date' | 'dateTime'>): string {
  const end = Date.parse(expires_at)
  return end - Date.now() < TWO_DAYS_MS ? dateTime(end) : date(end)
}

export const publicLinkUrl = (token: string, base: string): string =>
  `${base.replace(/\/+$/, '')}/p/${encodeURIComponent(token)}`

/** The address of a picture on a public page. */
export function publicMediaUrl(path: string, base: string): string {
  const rooted = path.startsWith('/') ? path : `/${path}`
  return rooted.startsWith(`${API_PREFIX}/`) || rooted.startsWith('/p/') ? base + rooted : base + API_PREFIX + rooted
}

/** The links with a new one in front. A list has one public link at a time. */
export const upsertLink = (links: readonly PublicLink[], link: PublicLink): PublicLink[] => [
  link,
  ...links.filter(
    ({ id, kind, ref }) => id !== link.id && !(kind === 'list' && kind === link.kind && ref === link.ref),
  ),
]

/** The links of a title or a list; a title has those for watching parts of it, too. */
export const linksFor = (
  links: readonly PublicLink[],
  kind: PublicLink['kind'],
  id: string,
  parts: readonly { id: string }[],
): PublicLink[] => [
  ...links.filter((link) => link.kind === kind && link.ref === id),
  ...links.filter((link) => kind === 'title' && link.watch && parts.some((part) => part.id === link.ref)),
]
