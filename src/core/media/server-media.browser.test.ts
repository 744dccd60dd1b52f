/*
 * Tests the fetching of media and texts from the server with `fetch`, the clock and
 * `connectivity.confirmLoss` all replaced. `answer` sets what the network replies, `outcome`
 * watches a promise without waiting for it, and the tests move the clock by hand between looks.
 * How often `confirmLoss` was called tells whether a failure led to a check of the connection.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { connectivity } from '../app/connectivity.svelte.ts'
import { DEFAULT_DEADLINE_MS } from '../plain/deadline.ts'
import { fetchServerMedia, fetchServerText, probeMediaStatus } from './server-media.ts'

const confirmLoss = vi.fn(async () => {})
beforeEach(() => {
  vi.useFakeTimers()
  // One mock serves the whole file, so calls of an earlier test would be counted without this.
  confirmLoss.mockClear()
  vi.spyOn(connectivity, 'confirmLoss').mockImplementation(confirmLoss)
})
afterEach(() => void vi.useRealTimers())

type Fetch = typeof fetch
/**
 * Called again within a test, it replaces the reply for the requests that follow.
 */
const answer = (reply: Fetch) => vi.spyOn(globalThis, 'fetch').mockImplementation(reply)

/** Silent until it is given up. */
const silence: Fetch = (_url, init) =>
  new Promise((_resolve, reject) => init?.signal?.addEventListener('abort', () => reject(init.signal?.reason)))

/**
 * Handles both endings, so that a rejection while the clock is moved does not surface as an
 * unhandled one.
 */
const outcome = (pending: Promise<unknown>) => {
  const state = { settled: false }
  pending.then(
    () => Object.assign(state, { settled: true }),
    () => Object.assign(state, { settled: true }),
  )
  return state
}

test.each([
  ['/m/film.mp4', DEFAULT_DEADLINE_MS],
  ['/m/s/film.m3u8', 55_000],
])('%s may take %i ms to answer, then the connection is checked', async (address, limit) => {
  answer(silence)
  const state = outcome(fetchServerMedia(address, () => {}))
  // One millisecond short of the limit nothing may have happened; the next one must end it and
  // start exactly one check.
  await vi.advanceTimersByTimeAsync(limit - 1)
  expect(state.settled).toBe(false)
  await vi.advanceTimersByTimeAsync(1)
  expect([state.settled, confirmLoss.mock.calls.length]).toEqual([true, 1])
})

test('the clock runs for the network, not for a slow reader', async () => {
  const network = new TransformStream<Uint8Array, Uint8Array>()
  const source = network.writable.getWriter()
  answer(async () => new Response(network.readable, { headers: { 'Content-Type': 'video/mp4' } }))
  const read: number[] = []
  const state = outcome(
    fetchServerMedia('/m/s/film', async ({ body }) => {
      const chunks = body?.getReader()
      // The loop has no way out of its own, so the promise settles only when something fails.
      for (;;) {
        read.push((await chunks?.read())?.value?.length ?? 0)
        await new Promise((resolve) => setTimeout(resolve, 30_000))
      }
    }),
  )
  // Not awaited, because a write may stay pending until the reader asks for it; the catch takes
  // the error when the stream is torn down.
  void source.write(new Uint8Array(1)).catch(() => {})
  await vi.advanceTimersByTimeAsync(29_000)
  void source.write(new Uint8Array(2)).catch(() => {})
  // The reader rests until 30 s, takes the two bytes that have waited since 29 s, and rests until
  // 60 s. Only its third read, at 60 s, waits for the network, so the full deadline counts from
  // there.
  await vi.advanceTimersByTimeAsync(31_000)
  expect([read, state.settled]).toEqual([[1, 2], false])
  await vi.advanceTimersByTimeAsync(DEFAULT_DEADLINE_MS - 1)
  expect(state.settled).toBe(false)
  await vi.advanceTimersByTimeAsync(1)
  expect(state.settled).toBe(true)
})

test('answers of something in between are none', async () => {
  const fetched = answer(
    async () => new Response('<html>', { headers: { 'Content-Type': 'text/html; charset=utf-8' } }),
  )
  expect(await probeMediaStatus('/m/film')).toBe(0)
  expect(confirmLoss).toHaveBeenCalledTimes(1)
  // Just the first byte is asked for, since the status is all that the probe needs.
  expect(new Headers(fetched.mock.lastCall?.[1]?.headers).get('Range')).toBe('bytes=0-0')
  await expect(fetchServerText('/m/1.srt', undefined, { confirm: false })).rejects.toThrow(TypeError)
  // Still one: with `confirm: false` the rejected text adds no check.
  expect(confirmLoss).toHaveBeenCalledTimes(1)
})

test.each([
  ['the charset that is named', 'text/plain; charset="windows-1251"', [0xc4, 0xe0]],
  ['its byte-order mark, whatever is named', 'text/plain; charset=utf-8', [0xff, 0xfe, 0x14, 0x04, 0x30, 0x04]],
  ['UTF-8 when the name means nothing', 'text/plain; charset=nonsense', [0xd0, 0x94, 0xd0, 0xb0]],
])('a text is read by %s', async (_, type, bytes) => {
  answer(async () => new Response(new Uint8Array(bytes), { headers: { 'Content-Type': type } }))
  // All three rows must come out as the same two letters, so reading one by a wrong charset shows
  // at once.
  expect(await fetchServerText('/m/1.srt')).toBe('Да')
})

test('a text comes whole or with its status; who gives up starts no check', async () => {
  answer(async () => new Response('1\n00:00', { headers: { 'Content-Type': 'text/plain' } }))
  expect(await fetchServerText('/m/1.srt')).toBe('1\n00:00')
  answer(async () => new Response('{}', { status: 404 }))
  await expect(fetchServerText('/m/1.srt')).rejects.toThrow('HTTP 404')
  // The same 404 that makes a text reject is a plain result for the probe.
  expect(await probeMediaStatus('/m/1.srt')).toBe(404)

  answer(silence)
  const abort = new AbortController()
  const pending = fetchServerText('/m/1.srt', abort.signal)
  abort.abort(new Error('enough'))
  await expect(pending).rejects.toThrow('enough')
  // Covers the 404 answers as well: a server that replies with a status is not a lost connection.
  expect(confirmLoss).not.toHaveBeenCalled()
})
