/*
 * Covers the fallback for when the update prompt cannot be used: the page reloads itself, once for
 * a new build and not at all while the server still names its own.
 */
import { expect, onTestFinished, test, vi } from 'vitest'
import { BUILD } from '../app/server.ts'
import { fetchAhead } from '../shell/fetch-ahead.ts'
import { answerApi } from '../testing/api.ts'
import { watchFiles } from './missed-files.ts'

const reloadPage = vi.hoisted(() => vi.fn())
vi.mock('../app/reload.ts', () => ({ reloadPage }))
// Reading `filesGone` throws within the `try` around the import, so it ends in the same `catch` as
// a module that did not load.
vi.mock('./prompt.ts', () => ({
  get filesGone() {
    throw new TypeError('gone')
  },
}))

test('a page whose offer of a new build is gone as well reloads for it, but only once, and never for its own', async () => {
  onTestFinished(() => sessionStorage.clear())
  let build = BUILD
  const sent = answerApi({ 'GET /meta': () => ({ instance_id: 'a', version: '1.0.0', build }) })
  /** One look follows another only when that is over. */
  const missTwice = () => {
    // A look under way blocks the next, so a second new request proves that the first look has run
    // to its end.
    const before = sent.length
    return expect
      .poll(async () => {
        await expect(fetchAhead(() => Promise.reject(new TypeError('gone')))).rejects.toThrow('gone')
        return sent.length - before
      })
      .toBeGreaterThanOrEqual(2)
  }
  watchFiles()
  await missTwice()
  expect(reloadPage).not.toHaveBeenCalled()
  build = 'next'
  await missTwice()
  await missTwice()
  expect(reloadPage).toHaveBeenCalledOnce()
})
