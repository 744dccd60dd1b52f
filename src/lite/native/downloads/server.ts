import { ignore } from '#core/platform/storage/errors.ts'
import type { DownloadReport } from '#offline/exchanges.ts'
import type { ScreenHost } from '../../host.ts'
import type { AnswerOf, CallName, Given } from '../../server/calls.ts'

/** The server does not say whose downloads are asked for; they themselves are as they were. */
export class ServerAway extends Error {}

export type DownloadsServer = ReturnType<typeof downloadsServer>

/** What the downloads ask of the server. Unless it says otherwise, a call that fails answers nothing. */
export function downloadsServer(call: ScreenHost['call']) {
  const json = <Name extends CallName>(name: Name, ...given: Given<Name>): Promise<AnswerOf<Name> | undefined> =>
    call(name, ...given)
      .then((answer) => (answer.ok ? answer.json() : undefined))
      .catch(ignore)

  return {
    id: async () => (await json('GET /meta'))?.instance_id ?? '',
    /** Empty when none is selected. Fails when the server cannot say, which must not be taken for that. */
    async profile(): Promise<string> {
      const answer = await call('GET /profiles').catch(ignore)
      if (!answer || answer.status >= 500 || answer.status === 429)
        throw new ServerAway(`profiles: HTTP ${answer?.status ?? 0}`)
      const list = answer.ok ? await answer.json() : undefined
      return list?.items.find(({ selected }) => selected)?.id ?? ''
    },
    downloads: async () => (await json('GET /offline/downloads'))?.items,
    rules: async () => (await json('GET /offline/rules'))?.items,
    item: (item_id: string) => json('GET /items/{item_id}', { path: { item_id } }),
    report: (item_id: string, state: DownloadReport['state'], bytes_done: number) =>
      call('PUT /offline/downloads/{item_id}', { path: { item_id }, body: { state, bytes_done } }).catch(ignore),
    remove: (item_id: string) => call('DELETE /offline/downloads/{item_id}', { path: { item_id } }).catch(ignore),
  }
}
