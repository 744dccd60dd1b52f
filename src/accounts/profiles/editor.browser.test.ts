/*
 * Mounts the profile editor in a real browser and works it by clicks and keys, then checks what
 * was sent, when `onclose` was called and what `profileState` holds afterwards. `profileState` is
 * shared by the whole module, so a test that depends on the list sets it before rendering.
 * `answerApi` takes the answers by method and path and returns the requests in the order they were
 * sent; an answer may be a function, which lets a test hold it back or change it between tries.
 * Answers have to be in place before the click that needs them.
 */
import { expect, test, vi } from 'vitest'
import { page, userEvent } from 'vitest/browser'
import { render } from 'vitest-browser-svelte'
import { profileState } from '#core/app/profiles.svelte.ts'
import { i18n } from '#core/i18n/i18n.svelte.ts'
import { answerApi, refusal } from '#core/testing/api.ts'
import { deferred } from '#core/testing/deferred.ts'
import ProfileEditor from './ProfileEditor.svelte'

test('saving leads to what is wrong, however far up it stands', async () => {
  // In a window this small, focus alone would not show the user the field, so the test also asks
  // that it is in the viewport.
  await page.viewport(360, 640)
  await i18n.ensure('profiles', 'server')
  await render(ProfileEditor, { onclose: () => {} })
  const save = page.getByRole('button', { name: 'Save', exact: true })
  const name = page.getByLabelText('Name')
  // The name is still empty, so validation stops the save and the first problem takes the focus.
  await save.click()
  await expect.element(name).toHaveFocus()
  await expect.element(name).toBeInViewport()
  await name.fill('Nina')
  // Two digits are fewer than the four a PIN needs; with the name now filled, the PIN is the only
  // problem left.
  await page.getByLabelText('PIN', { exact: true }).fill('12')
  await save.click()
  await expect.element(page.getByLabelText('PIN', { exact: true })).toHaveFocus()
})

/**
 * Neither selected nor locked by a PIN, so a change to it is first tried without any proof.
 */
const mia = { id: 'm', name: 'Mia', color: '#6c8cff', kids: false, has_pin: false, selected: false }

/**
 * Returns right after the click on "Save", without waiting for an answer, so each caller decides
 * what to wait for. Its change is the patch `{ name: 'Mila' }`.
 */
async function renameMia() {
  await i18n.ensure('profiles', 'server')
  const onclose = vi.fn()
  profileState.set({ items: [mia], max: 5 })
  const screen = await render(ProfileEditor, { profile: mia, onclose })
  await page.getByLabelText('Name').fill('Mila')
  await page.getByRole('button', { name: 'Save', exact: true }).click()
  return { ...screen, onclose }
}

test('a profile with a PIN is deleted only with a proof', async () => {
  await i18n.ensure('profiles', 'server')
  const other = { ...mia, id: 'o', selected: true }
  const locked = { ...mia, has_pin: true }
  profileState.set({ items: [other, locked], max: 5 })
  // The list answered here already lacks the deleted profile, as it is read again only after the
  // deletion.
  const sent = answerApi({ 'DELETE /profiles/m': undefined, 'GET /profiles': { items: [other], max: 5 } })
  const onclose = vi.fn()
  await render(ProfileEditor, { profile: locked, onclose })
  await page.getByRole('button', { name: 'Delete profile' }).click()
  await page.getByRole('button', { name: 'Delete', exact: true }).click()
  await expect.element(page.getByRole('dialog', { name: "Confirm it's you" })).toBeVisible()
  // `has_pin` is known from the list, so the sheet is shown first and no request is tried without
  // the proof.
  expect(sent).toEqual([])
  await userEvent.keyboard('2468{Enter}')
  await vi.waitFor(() => expect(onclose).toHaveBeenCalledOnce())
  // A deletion has no body, so the PIN travels in a header; `sent[0]` is the DELETE, and the list
  // is read after it.
  expect(sent[0]?.headers.get('X-Orvan-Profile-Pin')).toBe('2468')
})

test('a profile that got its PIN on another device is changed with that PIN', async () => {
  const sent = answerApi({
    'PATCH /profiles/m': ({ body }) => ('current_pin' in (body as object) ? mia : refusal(403, 'pin_required')),
    'GET /profiles': { items: [mia], max: 5 },
  })
  // The list says there is no PIN, so the first PATCH goes without `current_pin`; its 403
  // `pin_required` opens the sheet, which repeats the same patch with the PIN.
  const { onclose } = await renameMia()
  await expect.element(page.getByRole('dialog', { name: "Confirm it's you" })).toBeVisible()
  await userEvent.keyboard('2468{Enter}')
  await vi.waitFor(() => expect(onclose).toHaveBeenCalledOnce())
  // `sent[0]` is the refused try, `sent[1]` the one with the proof.
  expect(sent[1]?.body).toEqual({ name: 'Mila', current_pin: '2468' })
})

test('a profile that was removed on another device leaves the list once it is to be changed', async () => {
  answerApi({ 'PATCH /profiles/m': refusal(404, 'not_found'), 'GET /profiles': { items: [], max: 5 } })
  await renameMia()
  await expect.element(page.getByText('Not found.')).toBeVisible()
  // After a `not_found` the list is read in the background, not awaited by the save, hence the
  // poll.
  await expect.poll(() => profileState.items).toEqual([])
})

test('a change is saved even when the list cannot be read afterwards', async () => {
  // The failed read of the list is logged with `console.error`; the spy keeps that expected error
  // out of the test output.
  vi.spyOn(console, 'error').mockReturnValue()
  answerApi({ 'PATCH /profiles/m': mia, 'GET /profiles': refusal(500, 'internal') })
  const { onclose } = await renameMia()
  await vi.waitFor(() => expect(onclose).toHaveBeenCalledOnce())
  expect(page.getByRole('alert').query()).toBeNull()
})

test('a picture is saved even when the list cannot be read afterwards', async () => {
  vi.spyOn(console, 'error').mockReturnValue()
  await i18n.ensure('profiles', 'server')
  // The picture may be changed only for the selected profile or a kids profile, so `mia` as she
  // stands would not do.
  const current = { ...mia, selected: true }
  profileState.set({ items: [current], max: 5 })
  answerApi({ 'PUT /profiles/m/avatar': undefined, 'GET /profiles': refusal(500, 'internal') })
  await render(ProfileEditor, { profile: current, onclose() {} })
  const chooser = document.querySelector('input[type=file]') as HTMLElement
  // Choosing the file is enough; a picture is saved on its own, without "Save".
  await userEvent.upload(chooser, new File(['picture'], 'mia.png', { type: 'image/png' }))
  await expect.element(page.getByText('Profile picture saved.')).toBeVisible()
})

test('a save that outlasts its editor reads the list again and closes nothing', async () => {
  const saved = deferred<object>()
  const mila = { ...mia, name: 'Mila' }
  answerApi({ 'PATCH /profiles/m': () => saved.promise, 'GET /profiles': { items: [mila], max: 5 } })
  const { onclose, unmount } = await renameMia()
  // The PATCH is still unanswered here, so its answer meets an editor that is gone.
  await unmount()
  saved.resolve(mila)
  // The list is awaited first: that `onclose` was not called means little before the answer has
  // been dealt with.
  await expect.poll(() => profileState.items).toEqual([mila])
  expect(onclose).not.toHaveBeenCalled()
})

test('what is done after all, though its proof was cancelled meanwhile, shows: a deleted profile has no editor', async () => {
  await i18n.ensure('profiles', 'server')
  const other = { ...mia, id: 'o', selected: true }
  const locked = { ...mia, has_pin: true }
  profileState.set({ items: [other, locked], max: 5 })
  const deleted = deferred()
  answerApi({ 'DELETE /profiles/m': () => deleted.promise, 'GET /profiles': { items: [other], max: 5 } })
  const onclose = vi.fn()
  await render(ProfileEditor, { profile: locked, onclose })
  await page.getByRole('button', { name: 'Delete profile' }).click()
  await page.getByRole('button', { name: 'Delete', exact: true }).click()
  await expect.element(page.getByRole('dialog', { name: "Confirm it's you" })).toBeVisible()
  await userEvent.keyboard('2468{Enter}')
  // Cancelling closes the sheet but does not stop the DELETE that is already under way.
  await page.getByRole('dialog', { name: "Confirm it's you" }).getByRole('button', { name: 'Cancel' }).click()
  expect(onclose).not.toHaveBeenCalled()
  // A cancelled proof normally leaves the editor open; here the list read afterwards no longer has
  // the profile, and that closes it.
  deleted.resolve()
  await vi.waitFor(() => expect(onclose).toHaveBeenCalledOnce())
  expect(profileState.items).toEqual([other])
})

test('a new profile whose answer was lost is not made twice, and gets what was changed since', async () => {
  await i18n.ensure('profiles', 'server')
  const nina = { ...mia, id: 'n', name: 'Nina', has_pin: true }
  // Same name but another id, and in the list from the start: the name alone must not pass for the
  // profile just made.
  const namesake = { ...nina, id: 'old' }
  profileState.set({ items: [namesake], max: 5 })
  // While this is true the list cannot be read either, so the first try cannot find out whether
  // the profile was made and ends in an alert.
  let isAway = true
  const sent = answerApi({
    'POST /profiles': () => Promise.reject(new TypeError('lost')),
    'GET /profiles': () => (isAway ? refusal(503, 'unavailable') : { items: [namesake, nina], max: 5 }),
    'PATCH /profiles/n': nina,
  })
  const onclose = vi.fn()
  await render(ProfileEditor, { onclose })
  await page.getByLabelText('Name').fill('Nina')
  await page.getByLabelText('PIN', { exact: true }).fill('1234')
  const save = page.getByRole('button', { name: 'Save', exact: true })
  await save.click()
  await expect.element(page.getByRole('alert')).toBeVisible()
  isAway = false
  await page.getByRole('radio', { name: 'Pink' }).click()
  await save.click()
  await vi.waitFor(() => expect(onclose).toHaveBeenCalledOnce())
  // One POST only: the second save finds `n` in the list and patches it. The colour alone differs,
  // and the PIN from the first try serves as the proof. Reads of the list are left out.
  expect(sent.filter(({ call }) => !call.startsWith('GET')).map(({ call, body }) => [call, body])).toEqual([
    ['POST /profiles', { name: 'Nina', color: '#6c8cff', pin: '1234' }],
    ['PATCH /profiles/n', { color: '#ff7a90', current_pin: '1234' }],
  ])
})
