/*
 * Runs the queue against sends that stay open until a test settles them by index. That makes it
 * possible to look at the order of sending, and at what each waiting caller is told, one step at a
 * time.
 */
import { expect, test, vi } from 'vitest'
import { deferred } from '#core/testing/deferred.ts'
import { watchedQueue } from './watched-queue.ts'

function queue() {
  const sending: { mark: string; done: ReturnType<typeof deferred<void>> }[] = []
  const enqueue = watchedQueue((id, watched) => {
    const done = deferred()
    sending.push({ mark: `${id} ${watched}`, done })
    return done.promise
  })
  const marks = () => sending.map(({ mark }) => mark)
  const finish = async (i: number) => {
    await vi.waitFor(() => expect(sending.length).toBeGreaterThan(i))
    sending[i]?.done.resolve()
    // A timer runs after all pending promise callbacks, so by then the queue has gone on to its
    // next send.
    await new Promise((resolve) => setTimeout(resolve))
  }
  return { enqueue, sending, marks, finish }
}

test('quick clicks send one mark at a time, and of those that wait only the last', async () => {
  const { enqueue, marks, finish } = queue()
  // The first mark leaves at once, so the second opens a new entry for a. The fourth reuses that
  // entry, sets it to true and moves it behind b.
  const clicks = [enqueue('a', true), enqueue('a', false), enqueue('b', true), enqueue('a', true)]
  expect(marks()).toEqual(['a true'])
  await finish(0)
  // Marked again, it went back to the end of the line.
  expect(marks()).toEqual(['a true', 'b true'])
  await finish(1)
  await finish(2)
  expect(marks()).toEqual(['a true', 'b true', 'a true'])
  await expect(Promise.all(clicks)).resolves.toHaveLength(4)
})

test('a refusal reaches everybody who waited for it, and the next mark is sent all the same', async () => {
  const { enqueue, sending, finish } = queue()
  const first = enqueue('a', true)
  const both = Promise.allSettled([enqueue('b', true), enqueue('b', false)])
  const last = enqueue('c', true)
  await finish(0)
  // Index 1 is b with false: both marks of b shared one send.
  sending[1]?.done.reject(new Error('refused'))
  expect((await both).map(({ status }) => status)).toEqual(['rejected', 'rejected'])
  await finish(2)
  await expect(Promise.all([first, last])).resolves.toHaveLength(2)
})
