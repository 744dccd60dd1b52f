/*
 * Turns the items of the overview into the rows of the integrations list, and the rows into words.
 * `groupListRows` makes a row of each item, adds the deployment row, drops rows that share a page
 * and sorts the rest into groups. The counting functions expect rows with that deployment row
 * among them: they skip it by its id and take one off the total.
 */
import type { Message } from '#core/api/errors.ts'
import { translate } from '#core/i18n/i18n.svelte.ts'
import type { Tone } from '../parts/tones.ts'
import { integrationRow } from '../services/health.ts'
import type { ServiceId } from '../services/records.ts'
import { serviceProducts } from '../services/tables.ts'
import type { IntegrationItem, IntegrationOverview } from './records.ts'
import {
  type IntegrationGroup,
  type IntegrationPage,
  integrationGroups,
  integrationPages,
  integrationStatusTones,
  nameKeys,
} from './tables.ts'

export type ListState = Tone | 'off'

export interface IntegrationListRow {
  id: string
  /**
   * Undefined for an id without a page here, such as `oidc:a`.
   */
  page: IntegrationPage | undefined
  group: IntegrationGroup
  /** Absent for the deployment row that the list adds itself. */
  item?: IntegrationItem
  /**
   * May be undefined when there is nothing to judge; `state` then still has a value.
   */
  tone: Tone | undefined
  state: ListState
}

const deploymentRow: IntegrationListRow = { id: 'env', page: 'env', group: 'updates', tone: undefined, state: 'ok' }

/**
 * Items that are edited on the page of another.
 */
const sharedPages = new Map<string, IntegrationPage>([
  ['cover_art_archive', 'musicbrainz'],
  ['updater', 'update_feed'],
])

const isProvider = (id: string) => id.startsWith('oidc:')

export const pageFor = (id: string): IntegrationPage | undefined =>
  sharedPages.get(id) ?? integrationPages.find((page) => page === id)

export function groupFor(id: string, service?: ServiceId): IntegrationGroup {
  // A service is grouped by its field, whatever its id; an id that is not known here ends up in
  // the catalogue.
  if (service) return 'services'
  if (isProvider(id) || ['google', 'web_push', 'jellyfin_webhook'].includes(id)) return 'signin'
  return ['update_feed', 'updater', 'env'].includes(id) ? 'updates' : 'catalogue'
}

export function integrationListRow(item: IntegrationItem): IntegrationListRow {
  const { id, service, status, connection } = item
  const tone = connection ? integrationRow(connection).tone : integrationStatusTones[status]
  const unused = status === 'disconnected' || status === 'unavailable'
  // Being unused outweighs the tone: `unavailable` has the tone `warn` but counts as off. Without
  // a tone, as for `not_checked`, a row counts as in order.
  return { id, page: pageFor(id), group: groupFor(id, service), item, tone, state: unused ? 'off' : (tone ?? 'ok') }
}

/** One row for each page: of the items that share one, the first. */
export function groupListRows({ items }: IntegrationOverview): Map<IntegrationGroup, IntegrationListRow[]> {
  const keyOf = ({ page, id }: IntegrationListRow) => page ?? id
  const rows = [...items.map(integrationListRow), deploymentRow].filter(
    (row, i, all) => isProvider(row.id) || all.findIndex((other) => keyOf(other) === keyOf(row)) === i,
  )
  // Each group gets an entry, in the order of `integrationGroups`, even when it has no rows.
  return new Map(integrationGroups.map((group) => [group, rows.filter((row) => row.group === group)]))
}

export function countListStates(rows: IntegrationListRow[]): Record<ListState, number> {
  const counts = { ok: 0, warn: 0, bad: 0, off: 0 }
  for (const { id, state } of rows) if (id !== 'env') counts[state]++
  return counts
}

export function countLine(rows: IntegrationListRow[]): string {
  // The number in order is named even at zero, the others only above it.
  const list = Object.entries(countListStates(rows))
    .filter(([state, n]) => state === 'ok' || n > 0)
    .map(([state, n]) => translate(`admin.integrations.count.${state}`, { n }))
  return translate('admin.integrations.count.total', { n: rows.length - 1, list: list.join(', ') })
}

export function rowName({ id, item }: IntegrationListRow): string {
  const key = nameKeys.get(id)
  // An id without any known name is shown as it is.
  return (item?.service && serviceProducts[item.service]?.product) || item?.name || (key ? translate(key) : id)
}

/** That a service does not answer is said by its pill; only Seerr has more to tell. */
export function rowProblem({ item }: IntegrationListRow): Message | undefined {
  if (!item?.connection) return
  const { product, detail, reachable, tone, headline } = integrationRow(item.connection)
  if (product === 'seerr' && item.status === 'unreachable' && detail) return detail
  return reachable && tone !== 'ok' ? { key: headline } : undefined
}
