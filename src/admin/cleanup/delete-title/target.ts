/*
 * Translates a menu subject into what the cleanup API deletes and into the kind of title it
 * belongs to.
 */
import type { MenuSubject } from '#core/shell/menu-subject.ts'
import type { CleanupTitleKind } from '#library/records.ts'
import type { CleanupRequestItem } from '../records.ts'

/**
 * `parentId` defaults to the subject's own id, so an episode `x` without a parent becomes leaf `x`
 * of item `x`.
 */
export function deleteTarget({ id, kind, parentId = id, seasonNumber = 0 }: MenuSubject): CleanupRequestItem {
  if (kind === 'season') return { item_id: parentId, seasons: [seasonNumber] }
  if (kind === 'episode' || kind === 'track') return { item_id: parentId, leaves: [id] }
  return { item_id: id }
}

export function cleanupKind({ kind }: MenuSubject): CleanupTitleKind {
  if (kind === 'film') return 'movie'
  return kind === 'album' || kind === 'track' ? 'album' : 'series'
}
