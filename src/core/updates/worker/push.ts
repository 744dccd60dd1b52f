import { notificationPath } from './notification-path.ts'
import type { WorkerScope } from './scope.ts'

const NAMES = new Map([
  ['en', 'Orvan'],
  ['ru', 'Орван'],
])

/** The application's name in the first of the languages that it speaks. */
export const appName = (languages: readonly string[]): string =>
  languages.map((tag) => NAMES.get(tag.split(/[-_]/)[0]?.toLowerCase() ?? '')).find(Boolean) ?? 'Орван'

/** What the server pushes; a member that is missing or no text counts as empty. */
export type PushMessage = Record<'id' | 'kind' | 'title' | 'body' | 'ref' | 'lang', string>

/** The system notification of a push message, whose payload may be anything. */
export function notificationOf(payload: unknown, languages: readonly string[]) {
  const given = (typeof payload === 'object' ? payload : null) as Record<string, unknown> | null
  const text = (field: keyof PushMessage) => {
    const value = given?.[field]
    return typeof value === 'string' ? value : ''
  }
  const [id, kind, ref] = [text('id'), text('kind'), text('ref')]
  return {
    title: text('title') || appName([text('lang'), ...languages]),
    options: {
      body: text('body'),
      data: { id, kind, ...(ref && { ref }) },
      // A later message with the same id takes this one's place.
      ...(id && { tag: id }),
    } satisfies NotificationOptions,
  }
}

/** Opens the screen a notification is about, in a page that is already there when one can be used. */
export async function openNotification({ clients, registration }: WorkerScope, data: unknown): Promise<void> {
  const { kind, ref } = (typeof data === 'object' && data ? data : {}) as { kind?: unknown; ref?: unknown }
  const address = new URL(notificationPath(kind, ref).slice(1), registration.scope).href
  const pages = await clients.matchAll({ type: 'window', includeUncontrolled: true })
  const page = pages.find(({ url }) => url.startsWith(registration.scope))
  try {
    if (page) {
      const focused = await page.focus()
      if (focused.navigate) await focused.navigate(address)
      return
    }
  } catch {
    // Browsers refuse to steer pages that the worker does not control yet.
  }
  await clients.openWindow(address)
}
