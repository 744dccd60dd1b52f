/*
 * Runs the shared `unreadBadge` against faked answers of the count request, signing people in and
 * out through the real session. The tests share one badge, so each has to end with polling stopped
 * and nobody signed in, or its count would leak into the next.
 */
import { flushSync } from 'svelte'
import { afterEach, expect, it, vi } from 'vitest'
import { type Account, session } from '#core/app/session.svelte.ts'
import { viewer } from '#core/app/viewer.svelte.ts'
import { answerApi, refusal } from '#core/testing/api.ts'
import { watchAs } from '#core/testing/viewer.ts'
import { unreadBadge } from './unread-badge.svelte.ts'

const COUNT = 'GET /me/notifications/unread-count'

/**
 * Does nothing until `follow` replaces it, so that the clean-up can call it even when a test fails
 * earlier.
 */
let stop = () => {}

function signIn(session_id: string) {
  session.signedIn({ session_id } as Account)
  // Runs the pending effects now, so that the badge has seen the sign-in before the next line.
  flushSync()
}

function follow() {
  stop = unreadBadge.follow()
  flushSync()
}

afterEach(() => {
  stop()
  session.anonymous()
  vi.useRealTimers()
})

it('a sign-out where there is no bell leaves nothing for the next account', async () => {
  answerApi({ [COUNT]: { unread_count: 4 } })
  signIn('anna')
  follow()
  await expect.poll(() => unreadBadge.count).toBe(4)
  // Polling ends before the sign-out, so the effect in `follow` can no longer clear the count.
  // Only the badge's own listener on the viewer is left to do it.
  stop()
  session.anonymous()
  expect(unreadBadge.count).toBe(0)
})

it('another profile has its own count at once', async () => {
  const counts = [4, 1]
  answerApi({ [COUNT]: () => ({ unread_count: counts.shift() }) })
  watchAs({}, { id: 'anna' })
  follow()
  await expect.poll(() => unreadBadge.count).toBe(4)
  watchAs({}, { id: 'ben' })
  await expect.poll(() => unreadBadge.count).toBe(1)
})

it('a read that began before a newer count was known is dropped, and a refusal ends no session', async () => {
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] })
  const answers = [
    () => {
      // This lands while the read is under way, so the 9 that follows is older than the 1 and is
      // dropped.
      unreadBadge.set(1)
      return { unread_count: 9 }
    },
    () => ({ unread_count: 'many' }),
    () => refusal(401, 'unauthorized'),
    () => ({ unread_count: 2 }),
  ]
  const countsBefore: number[] = []
  answerApi({
    [COUNT]() {
      countsBefore.push(unreadBadge.count)
      return answers.shift()?.()
    },
  })
  signIn('anna')
  follow()
  await vi.waitFor(() => {
    unreadBadge.refresh()
    expect(unreadBadge.count).toBe(2)
  })
  // What stood before each read: 0 at first, then 1 after the dropped 9, after the text that is no
  // number, and after the 401. Later reads are left out, as `refresh` may cause more.
  expect(countsBefore.slice(0, 4)).toEqual([0, 1, 1, 1])
  expect(session.status).toBe('signedIn')
})

it('the next sign-in reads at once, though a read of the last one still hangs', async () => {
  const sent = answerApi({ [COUNT]: () => (viewer.signIn === 'anna' ? new Promise(() => {}) : { unread_count: 3 }) })
  signIn('anna')
  follow()
  // The first read must be hanging before the next person signs in, or the test would prove
  // nothing.
  await expect.poll(() => sent.length).toBe(1)
  signIn('tom')
  await expect.poll(() => unreadBadge.count).toBe(3)
})
