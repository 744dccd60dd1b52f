import { ApiError } from '#core/api/client.ts'
import { shellLink } from '#core/platform/native-shell.ts'
import { offlineApi } from '../api.ts'
import { applyRegistration, type Registration } from '../folder/registration.ts'
import type { DownloadRecord } from '../records.ts'
import type { Deletions } from './deletions.ts'
import type { Stock } from './holdings.svelte.ts'

/** An import of which the server has said neither yes nor no. */
export const isUnanswered = ({ registered, localReason }: DownloadRecord): boolean =>
  !registered && (localReason ?? 'no_server') === 'no_server'

async function ask({ itemId, preset = '', sha256, size }: DownloadRecord): Promise<Registration> {
  try {
    await offlineApi().report(itemId, { state: 'ready', bytes_done: size, imported: { preset, sha256, size } })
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

/** Tells the server of a copy that came from a folder. */
export async function register({ stock, deletions }: ImportParts, record: DownloadRecord): Promise<void> {
  if (record.registered) return
  const { owner, change } = stock
  const canAsk = () => !shellLink.alone && owner.speaksFor(record.profileId) && record.serverId === owner.serverId
  // A deletion of an earlier copy that is still to be sent would take this one away.
  const result = await deletions.supersede<Registration>(
    record.profileId,
    async () => (canAsk() ? ask(record) : 'no_server'),
    () => (owner.isOfServer(record) ? [record.itemId] : []),
  )
  if (result === 'failed' || result === record.localReason) return
  await change(record.key, (stored) => {
    const { registered, localReason } = applyRegistration(stored, result)
    return { registered, localReason }
  })
}

export async function registerImports(parts: ImportParts): Promise<void> {
  const { stock } = parts
  for (const record of stock.held.items) {
    if (isUnanswered(record) && record.serverId === stock.owner.serverId) await register(parts, record)
  }
}
