import type { ProfileList } from '#accounts/records.ts'
import type { ServerMeta } from '#core/app/meta.svelte.ts'
import { ignore } from '#core/platform/storage/errors.ts'
import type { LibraryItem } from '#library/records.ts'
import type { DownloadReport } from '#offline/exchanges.ts'
import type { OfflineDownload, OfflineRule } from '#offline/records.ts'
import type { ScreenHost } from '../../host.ts'

/** The server does not say whose downloads are asked for; they themselves are as they were. */
export class ServerAway extends Error {}

export type DownloadsServer = ReturnType<typeof downloadsServer>

/** What the downloads ask of the server. Unless it says otherwise, a call that fails answers nothing. */
export function downloadsServer(call: ScreenHost['call']) {
  const json = <T>(path: string): Promise<T | undefined> =>
    call(path)
      .then((answer) => (answer.ok ? answer.json() : undefined))
      .catch(ignore)
  const download = (itemId: string) => `/offline/downloads/${encodeURIComponent(itemId)}`

  return {
    id: async () => (await json<ServerMeta>('/meta'))?.instance_id ?? '',
    /** Empty when none is selected. Fails when the server cannot say, which must not be taken for that. */
    async profile(): Promise<string> {
      const answer = await call('/profiles').catch(ignore)
      if (!answer || answer.status >= 500 || answer.status === 429)
        throw new ServerAway(`profiles: HTTP ${answer?.status ?? 0}`)
      const list: ProfileList | undefined = answer.ok ? await answer.json() : undefined
      return list?.items.find(({ selected }) => selected)?.id ?? ''
    },
    downloads: async () => (await json<{ items: OfflineDownload[] }>('/offline/downloads'))?.items,
    rules: async () => (await json<{ items: OfflineRule[] }>('/offline/rules'))?.items,
    item: (itemId: string) => json<LibraryItem>(`/items/${encodeURIComponent(itemId)}`),
    report: (itemId: string, state: DownloadReport['state'], bytes_done: number) =>
      call(download(itemId), 'PUT', { state, bytes_done }).catch(ignore),
    remove: (itemId: string) => call(download(itemId), 'DELETE').catch(ignore),
  }
}
