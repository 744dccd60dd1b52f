/*
 * Checks that a command waiting for the engine to load is dropped when the viewer changes before
 * it is there, while the new viewer's next command runs on the engine that this same load has
 * produced.
 */
import { expect, test, vi } from 'vitest'
import { deferred } from '#core/testing/deferred.ts'
import { watchAs } from '#core/testing/viewer.ts'
import { music } from './music.ts'

const opened = deferred<object>()
vi.mock('./music/engine/page.ts', () => ({ openEngine: () => opened.promise }))

test('an album that was pressed while the player was still loading does not play for the next viewer', async () => {
  const play = vi.fn()
  watchAs()
  const pressed = music.play({ type: 'album', id: 'arrivals' })
  watchAs({}, { id: 'child', kids: true })
  opened.resolve({ play, reset() {} })
  await expect(pressed).rejects.toThrow()
  expect(play).not.toHaveBeenCalled()
  await music.play({ type: 'album', id: 'lullabies' })
  expect(play).toHaveBeenCalledOnce()
})
