/*
 * Checks what the media session module hands to the browser: which handlers it binds and releases,
 * which metadata it sets and which positions it reports. The browser's own session object is spied
 * on, so no system buttons are needed.
 */
import { expect, test, vi } from 'vitest'
import { mediaSessionActions, mediaSessionPosition, mediaSessionTrack } from './media-session.ts'
import { track } from './testing.ts'

test('the system’s buttons reach the player, and those that a browser refuses stop no other', () => {
  const bound = new Map<string, MediaSessionActionHandler | null>()
  vi.spyOn(navigator.mediaSession, 'setActionHandler').mockImplementation((action, handler) => {
    // Stop is bound before the seek actions, so their presses below also prove that the loop went
    // on after this error.
    if (action === 'stop') throw new TypeError('no such action')
    bound.set(action, handler)
  })
  const calls: unknown[] = []
  const note = (name: string) => (value?: number) => calls.push(value === undefined ? name : [name, value])
  const release = mediaSessionActions({
    play: note('play'),
    pause: note('pause'),
    previous: note('previous'),
    next: note('next'),
    stop: note('stop'),
    seekTo: note('to'),
    seekBy: note('by'),
  })
  const press = (action: MediaSessionAction, details = {}) => bound.get(action)?.({ action, ...details })
  press('nexttrack')
  // Without a time nothing is called, whereas 0 in the next press is a valid place: the start.
  press('seekto')
  press('seekto', { seekTime: 0 })
  press('seekbackward')
  press('seekforward', { seekOffset: 30 })
  expect(calls).toEqual(['next', ['to', 0], ['by', -10], ['by', 30]])
  release()
  // Release has to overwrite each bound handler with null; stop never got into the map.
  expect([...bound.values()].every((handler) => handler === null)).toBe(true)
})

test('a track shows its names and its cover, and a position never lies beyond the end', () => {
  const item = track('a', { artists: [{ name: 'Ada' }, { name: 'Ben' }], album_name: 'X', image: { ref: 'cover' } })
  mediaSessionTrack({ id: 'e', item })
  const { title, artist, album, artwork } = navigator.mediaSession.metadata ?? {}
  expect([title, artist, album, artwork?.map(({ sizes }) => sizes).join()]).toEqual([
    'Track a',
    'Ada, Ben',
    'X',
    '128x128,240x240,480x480,640x640',
  ])
  mediaSessionTrack()
  expect(navigator.mediaSession.metadata).toBeNull()

  const shown = vi.spyOn(navigator.mediaSession, 'setPositionState')
  mediaSessionPosition(Number.POSITIVE_INFINITY, 1)
  // One second past the end is reported as 60 of 60, and the infinite duration before it not at
  // all.
  mediaSessionPosition(60, 61)
  expect(shown.mock.calls).toEqual([[{ duration: 60, position: 60, playbackRate: 1 }]])
})
