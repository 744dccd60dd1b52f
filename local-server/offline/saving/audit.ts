/*
 * Lets an administrator search file downloads, read the events of one, and switch the feature on
 * or off. The handlers call seeded at each request rather than at the start, and its list includes
 * downloads that their owners removed.
 */
import type { FileAuditExchanges } from '#offline/files/exchanges.ts'
import { absent, type Handlers, invalid } from '../../handlers.ts'
import { page } from '../../library/pages.ts'
import { type Downloads, fileName } from './downloads.ts'

const idOf = ({ id }: { id: string }) => id

export const auditHandlers = (seeded: () => Downloads): Handlers<FileAuditExchanges> => ({
  '/admin/file-downloads': {
    get({ query }) {
      const { all, view } = seeded()
      const [member, kind] = [query.text('account_id'), query.text('kind')]
      const title = query.text('title')?.toLowerCase() ?? ''
      // A missing or unreadable date parses to NaN, which falls back to 0 here and to no end
      // below. The range includes since and excludes until.
      const since = Date.parse(query.text('since') ?? '') || 0
      const until = Date.parse(query.text('until') ?? '') || Number.POSITIVE_INFINITY
      const found = all.filter((download) => {
        // File names are searched too, so part of an episode's name finds the download of its
        // whole series.
        const names = [download.title.item.name, ...download.files.map(({ entry }) => fileName(entry))]
        return (
          (!member || download.account.id === member) &&
          (!kind || download.kind === kind) &&
          download.created_at >= since &&
          download.created_at < until &&
          names.some((name) => name.toLowerCase().includes(title))
        )
      })
      return page(found.map(view), idOf, query.number('limit') ?? 40, query.text('cursor'))
    },
  },
  '/admin/file-downloads/{id}/events': {
    get({ path, query }) {
      const { events } = seeded().all.find(({ id }) => id === path.id) ?? absent()
      return page(events, idOf, query.number('limit') ?? 40, query.text('cursor'))
    },
  },
  '/admin/file-downloads/settings': {
    get: () => ({ enabled: seeded().isEnabled() }),
    put({ body: { enabled } }) {
      if (typeof enabled !== 'boolean') throw invalid({ '/enabled': 'invalid' })
      seeded().setEnabled(enabled)
      return { enabled }
    },
  },
})
