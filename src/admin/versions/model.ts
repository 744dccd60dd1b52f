/*
 * Prepares version entries and rules for display and saving, without touching its inputs.
 */
import type { LibraryItem } from '#library/records.ts'
import type { PreparedVersionPreset, VersionEntry, VersionRule, VersionRuleAction } from './records.ts'

export const versionPresets: PreparedVersionPreset[] = ['lite', 'phone', 'tablet']

export interface VersionGroup {
  itemId: string
  entries: VersionEntry[]
}

/**
 * Groups appear in the order in which their items first occur, and entries keep their order: items
 * a, b, a give a with two entries, then b with one.
 */
export function groupVersionsByItem(entries: VersionEntry[]): VersionGroup[] {
  const groups = new Map<string, VersionEntry[]>()
  for (const entry of entries) groups.set(entry.item_id, [...(groups.get(entry.item_id) ?? []), entry])
  return [...groups].map(([itemId, entries]) => ({ itemId, entries }))
}

type Named = Pick<LibraryItem, 'name' | 'year' | 'series_name' | 'season_number' | 'episode_number'>

export function itemTitle({ name, year, series_name, season_number, episode_number }: Named): string {
  if (series_name) return `${series_name}, S${season_number ?? 0} E${episode_number ?? 0} · ${name}`
  return year ? `${name} (${year})` : name
}

/** A rule as its form holds it. */
export interface RuleDraft {
  library_id: string
  pattern: string
  action: VersionRuleAction
  label: string
}

/** It comes after the rules there are; nothing without a library or a pattern. */
export function newRule(id: string, draft: RuleDraft, rules: VersionRule[]): VersionRule | undefined {
  const { library_id, action } = draft
  // Trimming comes before the test, so a pattern of blanks counts as empty.
  const [pattern, label] = [draft.pattern.trim(), draft.label.trim()]
  if (!library_id || !pattern) return
  // One past the highest position, not the count: positions 0 and 5 give 6. The empty list needs
  // its own case, since `Math.max()` of nothing is -Infinity.
  const position = rules.length > 0 ? Math.max(...rules.map((rule) => rule.position)) + 1 : 0
  return {
    id,
    library_id,
    pattern,
    action,
    position,
    ...(action === 'versions_of_main' && label && { label }),
  }
}
