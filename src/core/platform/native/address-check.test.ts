/*
 * Runs checkAddress against a made-up web, a map from server roots to answers in which any root
 * not listed fails like a dead host. The table covers the four verdicts, and a last test covers a
 * server that never answers.
 */
import { expect, onTestFinished, test, vi } from 'vitest'
import { checkAddress, type Fetch, META_PATH } from './address-check.ts'

const OLD = 'https://old.test'
const NEW = 'https://new.test/media'

const meta = (id = 'one', public_url?: string) => Response.json({ instance_id: id, version: '1', public_url })
const status = (status: number) => new Response(null, { status })
/**
 * A built Response has read-only redirected and url, so own properties are laid over them to
 * imitate a followed redirect.
 */
const ledTo = (root: string, answer: Response) =>
  Object.defineProperties(answer, { redirected: { value: true }, url: { value: root + META_PATH } })

/** Every other address is dead. */
const web =
  (answers: Record<string, Response>): Fetch =>
  async (url) =>
    answers[url.replace(META_PATH, '')] ?? Promise.reject(new TypeError('no such host'))

// The saved id is "one", which meta() also answers by default. A page fails as JSON and counts as
// foreign, while a body that breaks off fails in reading and counts as unreachable. The http
// address is turned down although the same server answers there, because the saved one is https.
test.each([
  ['announces the saved address', { [OLD]: meta('one', `${OLD}/?from=mail`) }, 'same'],
  ['announces a new one that is the same server', { [OLD]: meta('one', `${NEW}/`), [NEW]: meta() }, 'moved'],
  ['redirects to one', { [OLD]: ledTo(NEW, meta()) }, 'moved'],
  ['announces one that does not answer', { [OLD]: meta('one', NEW) }, 'same'],
  ['announces another server', { [OLD]: meta('one', NEW), [NEW]: meta('two') }, 'same'],
  ['announces http', { [OLD]: meta('one', 'http://localhost'), 'http://localhost': meta() }, 'same'],
  ['has another id', { [OLD]: meta('two') }, 'foreign'],
  ['answers 404', { [OLD]: status(404) }, 'foreign'],
  ['answers with a page', { [OLD]: new Response('<p>') }, 'foreign'],
  ['answers 503', { [OLD]: status(503) }, 'unreachable'],
  ['answers 429', { [OLD]: status(429) }, 'unreachable'],
  ['breaks off', { [OLD]: new Response(new ReadableStream({ pull: (body) => body.error() })) }, 'unreachable'],
])('a saved server that %s', async (_, answers, state) => {
  // The trailing slash must be trimmed before the path is added, or the lookup in the map would
  // miss.
  const verdict = await checkAddress(`${OLD}/`, web(answers), { savedId: 'one' })
  expect(verdict).toMatchObject({ state, ...(state === 'moved' && { to: NEW }) })
})

test('a silent server is given up after ten seconds', async () => {
  vi.useFakeTimers()
  onTestFinished(() => void vi.useRealTimers())
  // This fetch ignores its abort signal, so the deadline itself has to settle the check.
  const verdict = checkAddress(OLD, () => new Promise(() => {}))
  await vi.advanceTimersByTimeAsync(10_000)
  expect(await verdict).toEqual({ state: 'unreachable' })
})
