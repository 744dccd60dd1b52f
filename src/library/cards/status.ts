/*
 * Chooses what a card shows about watching: a watched badge comes first, then progress, and
 * otherwise the title is just available.
 */
import type { CardStatus } from '#core/cards/status.ts'
import type { MenuSubject } from '#core/shell/menu-subject.ts'
import { watchedBadge } from '../actions/watched.ts'

export function libraryCardStatus(subject: MenuSubject): CardStatus {
  const badge = watchedBadge(subject)
  if (badge) return { kind: 'watched', badge, episode: subject.kind === 'episode' }
  const { position_s = 0, duration_s = 0, watched } = subject.watch ?? {}
  // A duration of 0 must not reach the division below.
  if (position_s > 0 && duration_s > 0 && !watched) {
    // A position past the end, such as 600 of 400, would give 1.5.
    return { kind: 'progress', fraction: Math.min(1, position_s / duration_s) }
  }
  return { kind: 'available' }
}
