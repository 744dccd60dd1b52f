/*
 * Keeps track of which titles, or which seasons of them, are picked for cleanup, and turns the
 * picks into request items and totals. The functions are pure: a change yields a new map, and a
 * refused pick returns the old one. Toggling builds the selection, `pruneSelection` fits it to a
 * new list, and the last two functions read it. Throughout, null means the whole title, so an
 * emptied list of seasons must remove the entry instead of turning into null.
 */
import type { CleanupCandidate, CleanupRequestItem, CleanupViewId } from './records.ts'

/** By item id: null for the whole title, else some of its seasons, never none. */
export type CleanupSelection = ReadonlyMap<string, number[] | null>

export interface SelectionSummary {
  count: number
  /** Of the whole titles; only the preview knows the size of seasons. */
  bytes: number
  /** Titles that are picked by season. */
  partial: number
  protectedCount: number
}

export const isSelectable = (candidate: CleanupCandidate, override: boolean): boolean =>
  override || !candidate.protected

/**
 * Outside this view a series is picked whole, even if it has finished seasons.
 */
export const picksSeasons = (view: CleanupViewId, { kind, finished_seasons = [] }: CleanupCandidate): boolean =>
  view === 'seasons_finished' && kind === 'series' && finished_seasons.length > 0

export const without = (selection: CleanupSelection, ids: string[]): CleanupSelection =>
  new Map([...selection].filter(([id]) => !ids.includes(id)))

export function toggleTitle(
  selection: CleanupSelection,
  view: CleanupViewId,
  candidate: CleanupCandidate,
  override: boolean,
): CleanupSelection {
  const { item_id, finished_seasons = [] } = candidate
  // Removal comes before the protection check, so a protected title can still be deselected once
  // the override is off.
  if (selection.has(item_id)) return without(selection, [item_id])
  if (!isSelectable(candidate, override)) return selection
  // The seasons are copied, so the selection does not share its array with the candidate.
  return new Map(selection).set(item_id, picksSeasons(view, candidate) ? [...finished_seasons] : null)
}

export function toggleSeasonPick(
  selection: CleanupSelection,
  candidate: CleanupCandidate,
  season: number,
  override: boolean,
): CleanupSelection {
  if (!isSelectable(candidate, override)) return selection
  const { item_id } = candidate
  // A title picked whole starts from an empty list here, so toggling season 3 leaves just season 3
  // selected.
  const picked = selection.get(item_id) ?? []
  const seasons = picked.includes(season)
    ? picked.filter((each) => each !== season)
    : [...picked, season].sort((a, b) => a - b)
  return seasons.length > 0 ? new Map(selection).set(item_id, seasons) : without(selection, [item_id])
}

/**
 * Walking the candidates drops ids that the list lacks and gives the result the order of the list.
 */
const selectedOf = (candidates: CleanupCandidate[], selection: CleanupSelection) =>
  candidates.filter(({ item_id }) => selection.has(item_id))

/** Keeps only what the list still offers. A title that loses its last season goes; it never becomes whole. */
export function pruneSelection(
  selection: CleanupSelection,
  candidates: CleanupCandidate[],
  override: boolean,
): CleanupSelection {
  const pruned = new Map<string, number[] | null>()
  for (const candidate of selectedOf(candidates, selection)) {
    const { item_id, finished_seasons = [] } = candidate
    // For a whole title the optional call yields undefined, which becomes null again. With
    // finished seasons 3 and 0, a pick of 0 and 2 shrinks to 0, while a pick of 2 alone ends empty
    // and is dropped by the next line.
    const seasons = selection.get(item_id)?.filter((season) => finished_seasons.includes(season)) ?? null
    if (isSelectable(candidate, override) && seasons?.length !== 0) pruned.set(item_id, seasons)
  }
  return pruned
}

export const selectionItems = (candidates: CleanupCandidate[], selection: CleanupSelection): CleanupRequestItem[] =>
  selectedOf(candidates, selection).map(({ item_id }) => {
    // Null gives an item without `seasons`, which asks for the whole title.
    const seasons = selection.get(item_id)
    return seasons ? { item_id, seasons } : { item_id }
  })

export function selectionSummary(candidates: CleanupCandidate[], selection: CleanupSelection): SelectionSummary {
  const selected = selectedOf(candidates, selection)
  // Null marks a whole title, whereas an array is truthy. With `s` picked by season and two whole
  // titles of 10 and 20 bytes, the count is 3, the bytes are 30 and one title is partial.
  const whole = selected.filter(({ item_id }) => !selection.get(item_id))
  return {
    count: selected.length,
    bytes: whole.reduce((sum, { bytes }) => sum + bytes, 0),
    partial: selected.length - whole.length,
    protectedCount: selected.filter((candidate) => candidate.protected).length,
  }
}
