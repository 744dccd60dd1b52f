/*
 * Renders the exclusions form over a canned API and follows it through a failed read, a refused
 * save, a save that works and the read after it. `answer` is what the next read gets, and a
 * successful write changes it, so the order of the steps matters.
 */
import { expect, test, vi } from 'vitest'
import { render } from 'vitest-browser-svelte'
import { i18n } from '#core/i18n/i18n.svelte.ts'
import { answerApi, refusal, type Sent } from '#core/testing/api.ts'
import FolderExclusions from './FolderExclusions.svelte'

await i18n.ready()
await i18n.ensure('admin')

const failure = refusal(500, 'internal')
const stored = { patterns: ['a'], mount_mappings: ['x=y'] }

test('there is no form before a read, and a save counts although the read after it fails', async () => {
  let answer: unknown = failure
  // From the write on, reads fail again, so the form has to go by the lists that it sent.
  const save = vi.fn<(request: Sent) => unknown>(() => {
    answer = failure
  })
  // Only the first write is refused. The next one runs the function above.
  save.mockReturnValueOnce(refusal(422, 'validation_failed'))
  answerApi({ 'GET /admin/library-exclusions': () => answer, 'PUT /admin/library-exclusions': save })
  const { getByRole, getByText } = await render(FolderExclusions)
  const [patterns, submit] = [getByRole('textbox', { name: 'Folder patterns' }), getByRole('button', { name: 'Save' })]
  await expect.element(getByRole('alert')).toBeVisible()
  expect(patterns.query()).toBeNull()
  answer = stored
  await getByRole('button', { name: 'Try again' }).click()
  await expect.element(submit).toBeDisabled()

  // Trimmed, the lines are `a`, nothing, `A` and `a`, which leaves `a` and `A`: case counts, and
  // the first of two equals stays.
  await patterns.fill(' a\n\nA\na ')
  await submit.click()
  await expect.element(getByRole('alert')).toHaveTextContent('Could not save')
  // A refused save leaves the text exactly as it was typed.
  await expect.element(patterns).toHaveValue(' a\n\nA\na ')
  await submit.click()
  await expect.element(getByText('Saved.')).toBeVisible()
  await expect.element(patterns).toHaveValue('a\nA')
  await expect.element(submit).toBeDisabled()
  expect(save.mock.lastCall?.[0].body).toEqual({ ...stored, patterns: ['a', 'A'] })
})

test('a text that differs only by white space is put back into normal form', async () => {
  answerApi({ 'GET /admin/library-exclusions': stored, 'PUT /admin/library-exclusions': undefined })
  const { getByRole } = await render(FolderExclusions)
  const patterns = getByRole('textbox', { name: 'Folder patterns' })
  // Tidied, this equals what is stored, yet the field must still be rewritten.
  await patterns.fill('a\n\n')
  await getByRole('button', { name: 'Save' }).click()
  await expect.element(patterns).toHaveValue('a')
})
