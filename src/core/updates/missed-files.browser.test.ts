/*
 * Follows a failed load to the update offer: `fetchAhead` rejects, the watcher reads the server's
 * meta, and `updatePrompt` is set only once that names another build than the page's own.
 */
import { expect, onTestFinished, test } from 'vitest'
import { serverMeta } from '../app/meta.svelte.ts'
import { BUILD } from '../app/server.ts'
import { fetchAhead } from '../shell/fetch-ahead.ts'
import { answerApi } from '../testing/api.ts'
import { watchFiles } from './missed-files.ts'
// What it starts for good is there before the test.
import './prompt.ts'
import { updatePrompt } from './update-prompt.svelte.ts'

test('a file that does not come has the page ask for the build, and offer another one', async () => {
  let build = BUILD
  answerApi({ 'GET /meta': () => ({ instance_id: 'a', version: '1.0.0', build }) })
  onTestFinished(() => document.querySelector<HTMLElement>('[data-kind] button')?.click())
  const miss = () => expect(fetchAhead(() => Promise.reject(new TypeError('gone')))).rejects.toThrow('gone')
  watchFiles()
  await miss()
  await expect.poll(() => serverMeta.meta?.build).toBe(BUILD)
  expect(updatePrompt.kind).toBeUndefined()

  build = 'next'
  // A miss during a look that is still under way is ignored, so each poll misses again until a
  // look has met the new build.
  await expect.poll(async () => miss().then(() => updatePrompt.kind)).toBe('ready')
})
