/*
 * Settles the answers of a `Reading` by hand, in whatever order a test needs, to check which of
 * them it shows.
 */
import { expect, test } from 'vitest'
import { Reading } from './reading.svelte.ts'

/**
 * Each `load` adds its entry at once, so `reads[0]` belongs to the first call.
 */
function manual() {
  const reads: { signal: AbortSignal; resolve(value: string): void; reject(error: unknown): void }[] = []
  const reading = new Reading<string>(
    (signal) => new Promise((resolve, reject) => reads.push({ signal, resolve, reject })),
  )
  return { reading, reads }
}

// The newer one is answered first, and the late end of the older must neither replace "new" nor
// count as a failure.
test.each(['resolve', 'reject'] as const)('an older reading is aborted, and its %s changes nothing', async (end) => {
  const { reading, reads } = manual()
  const [older, newer] = [reading.load(), reading.load()]
  reads[1]?.resolve('new')
  await newer
  reads[0]?.[end]('old')
  await older
  expect(reads.map(({ signal }) => signal.aborted)).toEqual([true, false])
  expect([reading.value, reading.failed, reading.loading]).toEqual(['new', false, false])
})

// `set` gives the value that the failure must leave standing.
test('a failure keeps what was there, and the next success clears it', async () => {
  const { reading, reads } = manual()
  reading.set('first')
  const failing = reading.load()
  reads[0]?.reject('away')
  await failing
  expect([reading.value, reading.error]).toEqual(['first', 'away'])
  const again = reading.load()
  reads[1]?.resolve('second')
  await again
  expect([reading.value, reading.failed]).toEqual(['second', false])
})
