/*
 * Checks `fetchAhead` under a Firefox user agent with prepared answers: `load` waits for a good
 * script, and a failed fetch can be tried again.
 */
import { expect, test, vi } from 'vitest'
import { fetchAhead } from './fetch-ahead.ts'

test('where a missed file is never asked for again, an import begins only when all its files are here', async () => {
  vi.spyOn(navigator, 'userAgent', 'get').mockReturnValue('Gecko/20100101 Firefox/153.0')
  const load = vi.fn(async () => 'module')
  // Taken in order; the second has status 200, so only its HTML type tells it from a script.
  const answers = [
    new Response(null, { status: 503 }),
    new Response('Sign in', { headers: { 'Content-Type': 'text/html' } }),
    new Response('', { headers: { 'Content-Type': 'text/javascript' } }),
  ]
  const fetching = vi.spyOn(window, 'fetch').mockImplementation(async () => answers.shift() ?? Response.error())
  const open = () => fetchAhead(load, ['./lost.js'], location.href)
  await expect(open()).rejects.toThrow('did not load')
  await expect(open()).rejects.toThrow('did not load')
  expect(load).not.toHaveBeenCalled()
  // Both calls share the last answer; a second request would get `Response.error()` and make the
  // count four.
  expect(await Promise.all([open(), open()])).toEqual(['module', 'module'])
  expect(fetching).toHaveBeenCalledTimes(3)
})
