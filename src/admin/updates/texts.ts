/*
 * Builds the translated lines about services, runs and downloads. Service names feed the run
 * title, the companions and the history, while a download is worded in one place for both running
 * and past runs. The functions that can have nothing to say return undefined or leave the line
 * out, so callers need not test for empty texts.
 */
import { translate } from '#core/i18n/i18n.svelte.ts'
import { formatters } from '#core/ui/formatters.ts'
import { type ProductId, productNames } from '../products.ts'
import { ago, wordFor } from '../words.ts'
import { downloadCauseKeys, runKindKeys, runStateKeys } from './labels.ts'
import type { ServiceUpdate, UpdateDownload, UpdateLastResult, UpdateRun } from './records.ts'

/**
 * These keys take precedence over `productNames`.
 */
const ownNameKeys: Partial<Record<ProductId, string>> = {
  orvan: 'app.name',
  'orvan-updater': 'admin.updates.service.orvan_updater',
  'updater-proxy': 'admin.updates.service.updater_proxy',
}

export function updateServiceName(service: ProductId): string {
  const key = ownNameKeys[service]
  return key ? translate(key) : (productNames[service] ?? '')
}

const serviceNames = ({ services }: UpdateRun): string => services.map(updateServiceName).join(', ')

export const runTitle = (run: UpdateRun): string =>
  translate('admin.updates.run.what', {
    kind: wordFor(runKindKeys, run.kind),
    target: run.target,
    services: serviceNames(run),
  })

export const installedVersion = ({ current }: ServiceUpdate): string => current || translate('admin.updates.unknown')

export function companionsLine({ companions }: ServiceUpdate): string | undefined {
  if (!companions?.length) return
  const each = companions.map(({ service, from, to }) => `${updateServiceName(service)} ${from} → ${to}`)
  return translate('admin.updates.confirm.apply.companions', { companions: each.join(', ') })
}

export const lastResultLine = ({ kind, state, at }: UpdateLastResult): string =>
  translate('admin.updates.last', {
    kind: wordFor(runKindKeys, kind),
    state: wordFor(runStateKeys, state),
    when: ago(at),
  })

/**
 * The order of the tests matters: a set time for the next try wins over `retrying`, and with
 * neither the download counts as given up. `runStatusLine` therefore calls this only when one of
 * the two is set.
 */
function downloadLine({ attempt, limit, next_at, retrying, ...download }: UpdateDownload): string {
  const cause = wordFor(downloadCauseKeys, download.cause)
  if (next_at) {
    const when = formatters().dateTime(Date.parse(next_at))
    return translate('admin.updates.download.retry', { cause, attempt, limit, when })
  }
  // `attempt` counts the tries already made, so the one in progress is one more: 1 made of 3 reads
  // as attempt 2 of 3.
  if (retrying) return translate('admin.updates.download.retrying', { attempt: attempt + 1, limit })
  return translate('admin.updates.download.gaveUp', { cause })
}

/** What holds up a run that is under way. */
export const runStatusLine = ({ download, reason }: UpdateRun): string | undefined =>
  download && (download.next_at || download.retrying) ? downloadLine(download) : reason

/** Why a past run ended as it did. A named cause of a failed download is reason enough. */
export function reasonLines({ kind, trigger, download, reason }: UpdateRun): string[] {
  // Only an automatic update that failed because the registry was unavailable gets the line about
  // the next window; a manual run or a rollback does not.
  const triesAgain = kind === 'apply' && trigger === 'auto' && download?.cause === 'registry_unavailable'
  // `download_failed` names no particular cause, so the run's reason is still shown with it.
  // Without a download this is undefined, and the reason is shown too.
  const explained = download && download.cause !== 'download_failed'
  return [
    download && downloadLine(download),
    triesAgain && translate('admin.updates.download.nextWindow'),
    reason && !explained && translate('admin.updates.history.reason', { reason }),
  ].filter((line): line is string => !!line)
}

export const historyLines = (run: UpdateRun): string[] => [serviceNames(run), ...reasonLines(run)]
