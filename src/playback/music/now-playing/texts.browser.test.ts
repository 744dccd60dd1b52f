/*
 * Checks the short texts around a playing track: the note on how it plays, the reasons for it, the
 * titles, and which line of the lyrics is current. All of these are plain functions, so nothing is
 * rendered, but the messages have to be loaded first.
 */
import { beforeAll, expect, test } from 'vitest'
import { i18n } from '#core/i18n/i18n.svelte.ts'
import { trackTitle, videoTitle } from '../media-title.ts'
import { lineAt } from './lyrics.ts'
import { playbackNote, reasonLines } from './texts.ts'

beforeAll(async () => {
  await i18n.ready()
  await i18n.ensure('music', 'server')
})

const reason = { key: 'playback.reason.audio_direct' }
const quality = { original: false, reason, causes: [] }
const calm = { cutOff: false, buffering: false, loadedAheadS: 0 }

// The rows also fix what wins: being cut off goes before buffering, and downloaded before
// original. Bitrates are rounded, 159.6 to 160, while loaded time is cut down to whole seconds,
// 95.6 to 1:35.
test.each([
  [{ ...calm, quality: { ...quality, original: true } }, 'Original'],
  [{ ...calm, quality: { ...quality, original: true, downloaded: true } }, 'Downloaded, plays from this device'],
  [{ ...calm, quality: { ...quality, codec: 'OPUS', bitrateKbps: 159.6 } }, 'Opus 160 kbit/s'],
  [{ ...calm, quality: { ...quality, bitrateKbps: 128 } }, '128 kbit/s'],
  [{ ...calm, quality: { ...quality, codec: 'aac' } }, 'AAC'],
  [{ ...calm, quality }, undefined],
  [{ ...calm, quality, buffering: true }, 'Loading…'],
  [{ ...calm, buffering: true, cutOff: true, loadedAheadS: 95.6 }, 'No network, 1:35 loaded'],
  [{ ...calm, cutOff: true, loadedAheadS: 0.4 }, 'No network'],
])('%o reads %s', (playback, text) => {
  expect(playbackNote(playback)?.text).toBe(text)
})

test('reasons are shown in the server’s words, the client’s, or not at all', () => {
  const own = { key: 'playback.reason.new', params: { message_en: 'By carrier pigeon.' } }
  // The first key is unknown here but brings its own words; the second has neither and drops out.
  const causes = [own, { key: 'playback.cause.unheard_of' }]
  expect(reasonLines({ ...quality, causes })).toEqual(['Plays the original file as it is.', 'By carrier pigeon.'])
})

test('titles leave out what is not known', () => {
  const item = { id: '1', name: 'Pilot', kind: 'episode', series_name: 'Tides', season_number: 1 } as const
  expect(videoTitle({ ...item, episode_number: 2 })).toBe('Tides · S1E2 · Pilot')
  // A season without an episode is not shown on its own.
  expect(videoTitle(item)).toBe('Tides · Pilot')
  expect(videoTitle({ id: '1', kind: 'film', name: 'Dusk', year: 1999 })).toBe('Dusk (1999)')
  expect(trackTitle({ id: '1', kind: 'track', name: 'Harbour', artists: [{ name: 'Ada' }, { name: '' }] })).toBe(
    'Harbour — Ada',
  )
})

test.each([
  [0.9, -1],
  [1, 0],
  [4.9, 1],
  [99, 3],
])('at %d s line %d is sung', (position, line) => {
  const lines = [1, 2, 5, 7].map((start_s) => ({ text: 'la', start_s }))
  expect(lineAt(lines, position)).toBe(line)
  // Lines without times have no current one, whatever the position.
  expect(lineAt([{ text: 'la' }, { text: 'la' }], position)).toBe(-1)
})
