/*
 * Checks how a menu subject is narrowed to a cleanup target and mapped to a title kind.
 */
import { expect, test } from 'vitest'
import type { MenuSubject } from '#core/shell/menu-subject.ts'
import { cleanupKind, deleteTarget } from './target.ts'

const subject = (kind: MenuSubject['kind'], more: Partial<MenuSubject> = {}): MenuSubject => ({
  id: 'x',
  kind,
  name: 'X',
  ...more,
})

test('the cleanup is told the smallest thing to delete', () => {
  expect(deleteTarget(subject('season', { parentId: 's', seasonNumber: 2 }))).toEqual({ item_id: 's', seasons: [2] })
  // Without a season number the target is season 0, not the whole series.
  expect(deleteTarget(subject('season', { parentId: 's' }))).toEqual({ item_id: 's', seasons: [0] })
  expect(deleteTarget(subject('episode'))).toEqual({ item_id: 'x', leaves: ['x'] })
  // A parent is ignored for a series, which is itself the title to delete.
  expect(deleteTarget(subject('series', { parentId: 'never' }))).toEqual({ item_id: 'x' })
  expect((['film', 'episode', 'track'] as const).map((kind) => cleanupKind(subject(kind)))).toEqual([
    'movie',
    'series',
    'album',
  ])
})
