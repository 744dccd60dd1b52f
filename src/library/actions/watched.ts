/*
 * Judges from a subject's marks and episode counts whether it is watched and which badge its card
 * gets.
 */
import type { WatchedBadge } from '#core/cards/status.ts'
import type { MenuSubject } from '#core/shell/menu-subject.ts'

export function isWatched({ kind, watch, allWatched, episodeCount, episodesWatched }: MenuSubject): boolean {
  if (kind === 'season') return allWatched === true
  // A missing or zero total is never watched, so 0 of 0 does not pass as complete.
  if (kind === 'series') return !!episodeCount && episodesWatched === episodeCount
  return watch?.watched === true
}

/** What a card says of it. */
export function watchedBadge({ kind, watch, episodeCount, episodesWatched }: MenuSubject): WatchedBadge | undefined {
  if (kind === 'series') {
    if (!episodeCount || !episodesWatched) return
    return episodesWatched >= episodeCount
      ? { kind: 'check' }
      : { kind: 'count', watched: episodesWatched, total: episodeCount }
  }
  // Seasons and music get no badge, even when marked.
  return (kind === 'film' || kind === 'episode') && watch?.watched ? { kind: 'check' } : undefined
}
