/*
 * Checks the versions view and the `Versions` state behind it in a real browser, with the server's
 * answers faked by `answerApi`. `serve` sets up those answers and gives back a function that looks
 * up what was sent so far. The first two tests drive `Versions` directly to control the timing of
 * reads; the others render the view and act on it as a user would.
 */
import { expect, onTestFinished, test, vi } from 'vitest'
import { render } from 'vitest-browser-svelte'
import { i18n } from '#core/i18n/i18n.svelte.ts'
import { answerApi, refusal } from '#core/testing/api.ts'
import { deferred } from '#core/testing/deferred.ts'
import { overview } from './testing.ts'
import VersionsView from './VersionsView.svelte'
import { Versions } from './versions.svelte.ts'

// Buttons and notes are found by their words, so the texts must be there before the first test.
await i18n.ready()
await i18n.ensure('admin')

function serve(answers: Parameters<typeof answerApi>[0]) {
  // `answers` comes last, so a test can replace either of the two defaults.
  const sent = answerApi({ 'GET /admin/versions': overview(), 'POST /admin/versions/scan': undefined, ...answers })
  return (call: string) => sent.filter((each) => each.call === call)
}

test('only the newest read counts, and it derives the form for the one it replaced', async () => {
  const older = deferred<Response>()
  const read = vi.fn().mockReturnValueOnce(older.promise).mockReturnValue(overview({}, 3))
  serve({ 'GET /admin/versions': read })
  const versions = new Versions()
  const first = versions.loadVersions()
  // The first request has to be out before the second read starts, or it could not be the one that
  // takes the deferred answer.
  await expect.poll(() => read).toHaveBeenCalledOnce()
  await versions.loadVersions()
  // The older read fails after the newer one is done, and must leave no trace of that.
  older.resolve(refusal(500, 'internal'))
  await first
  expect([versions.reading.failed, versions.draft?.form.parallel]).toEqual([false, 3])
})

test('a scan keeps the edits of the settings, and is read once more unless the view is left', async () => {
  const sent = serve({})
  const versions = new Versions()
  const stop = versions.start()
  await expect.poll(() => versions.draft).toBeDefined()
  Object.assign(versions.draft?.form ?? {}, { parallel: 4 })
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] })
  onTestFinished(() => void vi.useRealTimers())
  const reads = vi.spyOn(versions, 'loadVersions')

  await versions.scan()
  vi.advanceTimersByTime(2000)
  await versions.scan()
  // The second scan began the three seconds anew. 2999 ms later there are three reads: the one of
  // `start` and one right after each scan.
  vi.advanceTimersByTime(2999)
  expect(sent('GET /admin/versions')).toHaveLength(3)
  // The last millisecond sets off the delayed read, the third since the spy was set.
  vi.advanceTimersByTime(1)
  expect(reads).toHaveBeenCalledTimes(3)
  await versions.scan()
  stop()
  vi.advanceTimersByTime(3000)
  // The fourth read is the one that belongs to the third scan itself; `stop` has cleared its
  // delayed one.
  expect(reads).toHaveBeenCalledTimes(4)
  expect(versions.draft?.form.parallel).toBe(4)
})

test('pairs that begin with the same title each decide their own', async () => {
  const suggestions = ['b', 'c'].map((item_b) => ({ item_a: 'a', item_b, state: 'open' }))
  const sent = serve({ 'GET /admin/versions': overview({ suggestions }), 'PUT /admin/versions/decision': undefined })
  const { getByRole } = await render(VersionsView, { libraries: [] })
  // The second click of the pair must not send the decision again: exactly one request is expected
  // below.
  await getByRole('button', { name: 'Keep apart' }).last().dblClick()
  await expect.element(getByRole('status')).toHaveTextContent('Saved.')
  expect(sent('PUT /admin/versions/decision')).toMatchObject([{ body: { item_a: 'a', item_b: 'c', group: false } }])
})

test('titles are asked for as their groups show, and a failed one again with the next', async () => {
  const entry = { id: 'v', role: 'original', origin: 'engine', label: '', size_bytes: 1, state: '' } as const
  // One more than the 30 shown at first, so `i29` is asked for at once and `i30` only after "Show
  // more".
  const groups = Array.from({ length: 31 }, (_, i) => ({ ...entry, item_id: `i${i}` }))
  const first = vi.fn().mockReturnValueOnce(refusal(500, 'internal')).mockReturnValue({ name: 'Salt' })
  const sent = serve({
    'GET /admin/versions': overview({ groups }),
    'GET /items/i0': first,
    'GET /items/i29': { name: 'Lane' },
  })
  const { getByRole, getByText } = await render(VersionsView, { libraries: [] })
  await expect.element(getByText('Lane')).toBeVisible()
  expect(sent('GET /items/i30')).toEqual([])
  await getByRole('button', { name: 'Show more (1)' }).click()
  await expect.element(getByText('Salt')).toBeVisible()
  expect(sent('GET /items/i29')).toHaveLength(1)
})

test('a rule goes to the first library of a list that came late, and a refused one stays in its form', async () => {
  const sent = serve({ 'PUT /admin/versions/rules': refusal(400, 'invalid_request') })
  const { getByRole, rerender } = await render(VersionsView, { libraries: undefined })
  const [pattern, add] = [getByRole('textbox', { name: 'Path pattern' }), getByRole('button', { name: 'Add rule' })]
  await pattern.fill('../x')
  await expect.element(add).toBeDisabled()
  await rerender({ libraries: [{ id: 'films', name: 'Films', kind: 'movies' }] })
  await expect.element(getByRole('combobox', { name: 'Library' })).toHaveValue('films')
  await add.click()
  await expect.element(getByRole('alert')).toHaveTextContent('did not accept these values')
  await expect.element(pattern).toHaveValue('../x')
  expect(sent('PUT /admin/versions/rules')).toMatchObject([
    { body: { library_id: 'films', id: expect.stringMatching(/^[0-9a-f]{32}$/) } },
  ])
})
