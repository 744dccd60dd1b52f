import { ApiError } from '#core/api/client.ts'
import { shellLink } from '#core/platform/native-shell.ts'
import { offlineApi } from '../api.ts'
import { applyRegistration, type Registration } from '../folder/registration.ts'
import type { DownloadRecord } from '../records.ts'
import type { Deletions } from './deletions.ts'
import { fileCaps } from './device.ts'
import type { Stock } from './holdings.svelte.ts'

/** Of which the server has said neither yes nor no: an import, or anything while it sees a new device in this one. */
export const isUnanswered = ({ registered, localReason, seenAs }: DownloadRecord): boolean =>
  seenAs !== shellLink.seenAs || (!registered && (localReason ?? 'no_server') === 'no_server')

async function ask({ itemId, state, preset = '', sha256, size }: DownloadRecord): Promise<Registration> {
  try {
    if (state === 'ready')
      await offlineApi().report(itemId, { state, bytes_done: size, imported: { preset, sha256, size } })
    else await offlineApi().request(itemId, preset, await fileCaps())
    return 'registered'
  } catch (error) {
    const status = error instanceof ApiError && error.status
    return status === 403 ? 'may_not_download' : status === 404 ? 'not_found' : 'failed'
  }
}

interface ImportParts {
  stock: Stock
  deletions: Deletions
}

/** Tells the server of a download that it does not count to this device. */
export async function register({ stock, deletions }: ImportParts, record: DownloadRecord): Promise<void> {
  if (!isUnanswered(record)) return
  const { owner, change } = stock
  const canAsk = () => !shellLink.alone && owner.speaksFor(record.profileId) && record.serverId === owner.serverId
  // A deletion of an earlier copy that is still to be sent would take this one away.
  const result = await deletions.supersede<Registration>(
    record.profileId,
    async () => (canAsk() ? ask(record) : 'no_server'),
    () => (owner.isOfServer(record) ? [record.itemId] : []),
  )
  const { seenAs } = shellLink
  if (result === 'failed' || (result === record.localReason && seenAs === record.seenAs)) return
  await change(record.key, (stored) => {
    const { registered, localReason } = applyRegistration(stored, result)
    return { registered, localReason, seenAs }
  })
}

/** Also asks anew for the others, once the server sees a new device in this one. */
export async function registerImports(parts: ImportParts): Promise<void> {
  const { stock } = parts
  for (const record of stock.held.items) {
    if (isUnanswered(record) && record.serverId === stock.owner.serverId) await register(parts, record)
  }
}
