/*
 * Builds cleanup records for tests with plain defaults, so that a test spells out only the fields
 * it is about.
 */
import type { CleanupCandidate, CleanupPreview } from './records.ts'

/**
 * `more` is spread last and wins over each default, including the title derived from the id.
 */
export const candidate = (item_id: string, more: Partial<CleanupCandidate> = {}): CleanupCandidate => ({
  item_id,
  title: `Title ${item_id}`,
  kind: 'movie',
  bytes: 10,
  protected: false,
  flags: [],
  versions: 1,
  watchers: { finished: 0, in_progress: 0, dropped: 0 },
  ...more,
})

export const listOf = (...items: CleanupCandidate[]) => ({ items, total_count: items.length, freed_bytes: 0 })

/**
 * `item` changes the single entry `a`; `expected_bytes` stays 10 even if `bytes` is overridden.
 */
export const previewOf = (
  item: Partial<CleanupPreview['items'][number]> = {},
  blocked: string[] = [],
): CleanupPreview => ({
  items: [{ item_id: 'a', title: 'Title a', flags: [], bytes: 10, automation_connected: true, ...item }],
  people: [],
  blocked,
  automation: { radarr: true },
  expected_bytes: 10,
})
