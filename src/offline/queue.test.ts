/*
 * Runs `DownloadQueue` against a fake network and a fake downloader whose transfers end only when
 * a test resolves them or the queue aborts them. Each event is noted as one line of text, such as
 * `b held network`, so a test can compare the whole order of events.
 */
import { expect, test, vi } from 'vitest'
import type { NetworkType } from '#core/platform/platform.ts'
import { deferred } from '#core/testing/deferred.ts'
import { DownloadQueue } from './queue.ts'
import { downloadRecord } from './testing.ts'

function setUp(type: NetworkType) {
  const events: string[] = []
  const ends = new Map<string, () => void>()
  let changed = (_: NetworkType) => {}
  const network = {
    type,
    onChange(callback: typeof changed) {
      changed = callback
      return () => {}
    },
  }
  const queue = new DownloadQueue({
    network,
    onEvent: (key, event) => events.push([key, event.kind, 'reason' in event ? event.reason : ''].join(' ').trim()),
    downloader: {
      async run({ key }, signal) {
        const end = deferred()
        ends.set(key, end.resolve)
        signal.onabort = () => end.reject(signal.reason)
        await end.promise
        return downloadRecord()
      },
    },
  })
  return {
    queue,
    events,
    ends,
    add: (key: string, requestedAt: number, wifiOnly = false) => queue.add({ key, url: '', requestedAt, wifiOnly }),
    switchTo(next: NetworkType) {
      // The type changes before the callback runs, because `tick` reads it from the monitor and
      // ignores the argument.
      network.type = next
      changed(next)
    },
  }
}

test('one at a time, the oldest request first, equals as they came', async () => {
  const { queue, add, ends, events } = setUp('wifi')
  for (const [key, at] of [
    ['a', 9],
    ['c', 5],
    ['b', 5],
    ['d', 1],
    ['a', 0],
  ] as const)
    add(key, at)
  // `a` met an empty queue and started at once despite its 9; its second add is dropped. The rest
  // sort to 1, 5, 5, with `c` added before `b`.
  expect(queue.keys()).toEqual(['a', 'd', 'c', 'b'])
  ends.get('a')?.()
  await vi.waitFor(() => expect(events).toEqual(['a started', 'a done', 'd started']))
})

test('a job for Wi-Fi lets others pass on a cellular network', () => {
  const { add, events } = setUp('cellular')
  add('series', 1, true)
  add('film', 2)
  expect(events).toEqual(['series held wifi', 'film started'])
})

test('a lost network ends what runs and holds the rest, saying so once', async () => {
  const { queue, add, events, switchTo } = setUp('wifi')
  add('a', 1)
  add('b', 2)
  switchTo('none')
  await vi.waitFor(() => expect(queue.has('a')).toBe(false))
  switchTo('unknown')
  // `b` is held once, although the end of `a` ticks again while the network is still gone. `a`
  // does not come back by itself.
  expect(events).toEqual(['a started', 'a held network', 'b held network', 'a failed', 'b started'])
})

test('a closed queue stops and takes nothing', async () => {
  const { queue, add } = setUp('wifi')
  add('a', 1)
  add('b', 2)
  queue.close()
  add('c', 3)
  await vi.waitFor(() => expect(queue.keys()).toEqual([]))
})
