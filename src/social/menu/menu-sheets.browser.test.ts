/*
 * Renders the list sheet and the recommendation sheet in a real browser against canned API
 * answers, then checks both what is shown and what was sent. `answerApi` maps a method and path to
 * an answer and hands back the record of calls, so a test can count them or compare their bodies.
 * An answer given as a function is worked out at the call, which lets a test change its mind
 * between two presses or hold a call open with a deferred promise.
 */
import { expect, test, vi } from 'vitest'
import { render } from 'vitest-browser-svelte'
import { i18n } from '#core/i18n/i18n.svelte.ts'
import { answerApi, refusal } from '#core/testing/api.ts'
import { deferred } from '#core/testing/deferred.ts'
import ListsSheet from './ListsSheet.svelte'
import RecommendSheet from './RecommendSheet.svelte'

// Elements are found by their English words below, so the texts must be there before anything is
// rendered.
await i18n.ready()
await i18n.ensure('browse', 'social')

const onclose = () => {}
/**
 * One entry for the answers of a test: `list('a', 'x', 'f')` lets `GET /lists/a` answer a list
 * that holds the titles x and f.
 */
const list = (id: string, ...held: string[]) => ({
  [`GET /lists/${id}`]: { list: { id }, items: held.map((item) => ({ item: { id: item } })) },
})

// List b has no answer for its reading, and `TitleLists` counts such a list as not holding the
// title instead of failing the whole sheet.
test('lists show what they hold; one that cannot be read holds nothing', async () => {
  const sent = answerApi({
    'GET /me/lists': {
      lists: [
        { id: 'a', title: 'Rainy' },
        { id: 'b', title: 'Mum' },
      ],
    },
    ...list('a', 'x', 'f'),
    'DELETE /lists/a/items/f': undefined,
    'PUT /lists/b/items/f': refusal(500, 'internal'),
  })
  const { getByRole } = await render(ListsSheet, { id: 'f', name: 'Salt', onclose })
  const [rainy, mum] = ['Rainy', 'Mum'].map((name) => getByRole('switch', { name: `${name}: add or remove` }))
  if (!rainy || !mum) throw new Error('no lists')
  await expect.element(rainy).toBeChecked()
  await expect.element(mum).not.toBeChecked()
  await rainy.click()
  await expect.element(rainy).not.toBeChecked()
  await mum.click()
  await expect.element(getByRole('alert')).toHaveTextContent('The list was not changed')
  // The refused call throws before `holding` is replaced, so the switch stays where it was.
  await expect.element(mum).not.toBeChecked()
  // One reading of the lists, one of each list's entries, one removal and one refused addition: 1
  // + 2 + 1 + 1.
  expect(sent).toHaveLength(5)
})

test('a new list is made once, also when the title could not be added at first', async () => {
  // Read anew at each PUT, so setting it to undefined further down makes the next try succeed.
  let added: unknown = refusal(500, 'internal')
  const sent = answerApi({
    'GET /me/lists': { lists: [] },
    'POST /me/lists': { id: 'n', title: 'Noir' },
    'PUT /lists/n/items/f': () => added,
  })
  const { getByRole } = await render(ListsSheet, { id: 'f', name: 'Salt', onclose })
  const create = getByRole('button', { name: 'Create and add' })
  await create.click()
  await expect.element(getByRole('alert')).toHaveTextContent('Give the list a name')
  // The spaces around the name must be gone by the time it is sent; the body checked at the end
  // has plain "Noir".
  await getByRole('textbox').fill(' Noir ')
  await create.click()
  await expect.element(getByRole('alert')).toHaveTextContent('The list was not changed')
  // The list exists by now and is remembered under its name, so this try has just the title left
  // to add.
  added = undefined
  await create.click()
  await expect.element(getByRole('switch', { name: 'Noir' })).toBeChecked()
  await expect.element(getByRole('textbox')).toHaveValue('')
  expect(sent.filter(({ call }) => call === 'POST /me/lists').map(({ body }) => body)).toEqual([
    { title: 'Noir', visibility: 'private' },
  ])
})

test('"Done" makes the list whose name was typed, also right after "Create and add", and stays when that fails', async () => {
  const slow = deferred<unknown>()
  let made: unknown = refusal(500, 'internal')
  const sent = answerApi({
    'GET /me/lists': { lists: [] },
    'POST /me/lists': () => made,
    'PUT /lists/n/items/f': undefined,
  })
  const close = vi.fn()
  const { getByRole } = await render(ListsSheet, { id: 'f', name: 'Salt', onclose: close })
  const done = getByRole('button', { name: 'Done' })
  await getByRole('textbox').fill('Noir')
  await done.click()
  await expect.element(getByRole('alert')).toHaveTextContent('The list was not changed')
  expect(close).not.toHaveBeenCalled()

  // From here the POST hangs until the test lets it go, so "Done" is pressed while the making is
  // still under way.
  made = slow.promise
  await getByRole('button', { name: 'Create and add' }).click()
  // `finish` sees a typed name and a busy attempt and waits for that change. Its success empties
  // the name, so nothing is left to make.
  await done.click()
  slow.resolve({ id: 'n', title: 'Noir' })
  await vi.waitFor(() => expect(close).toHaveBeenCalledOnce())
  // The refused one and the one of "Create and add"; a third would mean that "Done" had made the
  // list again.
  expect(sent.filter(({ call }) => call === 'POST /me/lists')).toHaveLength(2)
})

test('"Done" closes at once when no name was typed, whatever is on its way', async () => {
  // The PUT never settles, so a sheet that waited for it would never close.
  answerApi({
    'GET /me/lists': { lists: [{ id: 'a', title: 'Rainy' }] },
    ...list('a'),
    'PUT /lists/a/items/f': () => new Promise(() => {}),
  })
  const close = vi.fn()
  const { getByRole } = await render(ListsSheet, { id: 'f', name: 'Salt', onclose: close })
  await getByRole('switch').click()
  await getByRole('button', { name: 'Done' }).click()
  await vi.waitFor(() => expect(close).toHaveBeenCalledOnce())
})

test('"Done" whose answer comes after the sheet was left does not close the next one', async () => {
  // Both sheets wait for this same answer, the first of them after it has been unmounted.
  const slow = deferred<unknown>()
  answerApi({
    'GET /me/lists': { lists: [] },
    'POST /me/lists': () => slow.promise,
    'PUT /lists/n/items/f': undefined,
  })
  const sheet = async () => {
    const close = vi.fn()
    const view = await render(ListsSheet, { id: 'f', name: 'Salt', onclose: close })
    await view.getByRole('textbox').fill('Noir')
    await view.getByRole('button', { name: 'Done' }).click()
    return { close, view }
  }
  const left = await sheet()
  await left.view.unmount()
  slow.resolve({ id: 'n', title: 'Noir' })
  const { close } = await sheet()
  // Waiting for the second sheet also gives the answer of the first one time to arrive, which
  // makes the check below worth something.
  await vi.waitFor(() => expect(close).toHaveBeenCalledOnce())
  expect(left.close).not.toHaveBeenCalled()
})

test('a recommendation needs somebody to go to and a note that is not too long', async () => {
  const profiles = ['Tom', 'Vera'].map((name) => ({ profile_id: name, name, color: '#fff' }))
  const sent = answerApi({ 'GET /me/recommend/recipients': { profiles }, 'POST /recommend': { sent: 2 } })
  const { getByRole, getByText } = await render(RecommendSheet, { id: 'f', name: 'Salt', onclose })
  const send = getByRole('button', { name: 'Send' })
  await send.click()
  await expect.element(getByRole('alert')).toHaveTextContent('Choose at least one person.')
  await getByRole('button', { name: 'Vera' }).click()
  await getByRole('button', { name: 'Tom' }).click()
  // One character over the limit of 280.
  await getByRole('textbox').fill('a'.repeat(281))
  await expect.element(getByRole('alert')).toHaveTextContent('A note can hold up to 280 characters.')
  await send.click()
  // A note of blanks counts as none: the body below has no note.
  await getByRole('textbox').fill('   ')
  await send.click()
  await expect.element(getByText('Sent to 2 people.')).toBeVisible()
  // The first call read the recipients. That one body is left shows that neither the press without
  // a recipient nor the one with the long note sent anything; the names stand in the order
  // pressed.
  expect(sent.slice(1).map(({ body }) => body)).toEqual([{ item_id: 'f', to: ['Vera', 'Tom'] }])
})
