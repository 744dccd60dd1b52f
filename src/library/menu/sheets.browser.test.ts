/*
 * Renders the menu sheets for lists, recommendations and cleanup deletion in a browser, with the
 * API replaced by a table of answers keyed by method and path. Each test works a sheet through its
 * roles and labels, then checks what the user sees and which calls were recorded. An answer given
 * as a function is evaluated at request time, so a test can change the outcome between two clicks.
 * The deletion tests share `preview` for the data and `openDelete` for mounting.
 */
import { expect, test, vi } from 'vitest'
import { render } from 'vitest-browser-svelte'
import DeleteSheet from '#admin/cleanup/delete-title/DeleteSheet.svelte'
import type { CleanupFlag, CleanupPreview } from '#admin/cleanup/records.ts'
import { i18n } from '#core/i18n/i18n.svelte.ts'
import { answerApi, refusal } from '#core/testing/api.ts'
import ListsSheet from '#social/menu/ListsSheet.svelte'
import RecommendSheet from '#social/menu/RecommendSheet.svelte'
import type { MenuSubject } from '../actions/subject.ts'

// The assertions look for English wording, so the texts must be loaded before the first sheet is
// drawn.
await i18n.ready()
await i18n.ensure('browse', 'social', 'admin')

const onclose = () => {}
const list = (id: string, ...held: string[]) => ({
  [`GET /lists/${id}`]: { list: { id }, items: held.map((item) => ({ item: { id: item } })) },
})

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
  // Only list a has contents to read. `GET /lists/b` has no entry in the table, so its switch must
  // start unchecked although its title is known.
  const { getByRole } = await render(ListsSheet, { id: 'f', name: 'Salt', onclose })
  const [rainy, mum] = ['Rainy', 'Mum'].map((name) => getByRole('switch', { name: `${name}: add or remove` }))
  if (!rainy || !mum) throw new Error('no lists')
  await expect.element(rainy).toBeChecked()
  await expect.element(mum).not.toBeChecked()
  await rainy.click()
  await expect.element(rainy).not.toBeChecked()
  await mum.click()
  await expect.element(getByRole('alert')).toHaveTextContent('The list was not changed')
  await expect.element(mum).not.toBeChecked()
  // Reading the lists, reading a, reading b, the DELETE and the refused PUT make five; a repeated
  // call would break this.
  expect(sent).toHaveLength(5)
})

test('a new list is made once, also when the title could not be added at first', async () => {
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
  await getByRole('textbox').fill(' Noir ')
  await create.click()
  await expect.element(getByRole('alert')).toHaveTextContent('The list was not changed')
  // The list exists by now and only the title is missing from it. The third click must repeat the
  // PUT alone, or the user would end up with two lists named Noir.
  added = undefined
  await create.click()
  await expect.element(getByRole('switch', { name: 'Noir' })).toBeChecked()
  await expect.element(getByRole('textbox')).toHaveValue('')
  expect(sent.filter(({ call }) => call === 'POST /me/lists').map(({ body }) => body)).toEqual([
    { title: 'Noir', visibility: 'private' },
  ])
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
  // One character above the limit of 280, so the next click on Send must send nothing.
  await getByRole('textbox').fill('a'.repeat(281))
  await expect.element(getByRole('alert')).toHaveTextContent('A note can hold up to 280 characters.')
  await send.click()
  await getByRole('textbox').fill('   ')
  await send.click()
  await expect.element(getByText('Sent to 2 people.')).toBeVisible()
  // Dropping the recipients request leaves a single POST. The note of three spaces is left out of
  // it, and `to` follows the order of the clicks, not that of the profiles.
  expect(sent.slice(1).map(({ body }) => body)).toEqual([{ item_id: 'f', to: ['Vera', 'Tom'] }])
})

/**
 * Builds new objects on each call, so a test may alter one preview without touching the next. The
 * 2.5 GB in the expected texts comes from `expected_bytes`, not from the item's own `bytes`.
 */
const preview = (more: Partial<CleanupPreview> = {}): CleanupPreview => ({
  items: [{ item_id: 's', title: 'S', flags: [], bytes: 1, automation_connected: true }],
  people: [],
  blocked: [],
  automation: { radarr: true, sonarr: true, lidarr: true, request_service: true, download_client: true },
  expected_bytes: 2_500_000_000,
  ...more,
})

async function openDelete(subject: Partial<MenuSubject>, answer: CleanupPreview, answers = {}) {
  const sent = answerApi({ 'POST /admin/cleanup/preview': answer, ...answers })
  const onchange = vi.fn()
  const request = { subject: { id: 'f', kind: 'film', name: 'Salt', ...subject } as const, onclose, onchange }
  const screen = await render(DeleteSheet, request)
  // Reading the text before this sentence is drawn could miss it.
  await vi.waitFor(() => expect(screen.container.querySelector('.what')).not.toBeNull())
  return { ...screen, sent, onchange, text: () => screen.container.textContent?.replace(/\s+/g, ' ') ?? '' }
}

// An episode or season is addressed through its series: `item_id` is the parent, and `leaves` or
// `seasons` narrows it. The season's 8 episodes come from the subject, the album's 12 tracks from
// the item request. Nothing answers for `gone`, so its text names the size alone.
test.each<[string, Partial<MenuSubject>, string, object]>([
  ['a film', {}, 'Salt, 1 film file, 2.5 GB', { item_id: 'f' }],
  ['an episode', { kind: 'episode', parentId: 's' }, 'Salt, 1 episode, 2.5 GB', { item_id: 's', leaves: ['f'] }],
  [
    'a season',
    { kind: 'season', parentId: 's', seasonNumber: 2, childCount: 8 },
    'Salt, 8 episodes, 2.5 GB',
    { item_id: 's', seasons: [2] },
  ],
  ['an album', { kind: 'album' }, 'Salt, 12 tracks, 2.5 GB', { item_id: 'f' }],
  ['a series nobody could count', { id: 'gone', kind: 'series' }, 'Salt, 2.5 GB', { item_id: 'gone' }],
])('what goes with %s', async (_, subject, what, target) => {
  const { text, sent } = await openDelete(subject, preview(), { 'GET /items/f': { child_count: 12 } })
  expect(text()).toContain(`This removes ${what}.`)
  expect(sent.find(({ body }) => body)?.body).toEqual({ items: [target], override: false })
})

test('a protected title goes only over the protection, and once', async () => {
  // `scheduled` is a flag but must not be named as a reason for protection. `toString` is no known
  // flag, yet plain objects inherit a member of that name, so a bare label lookup would find a
  // function instead of falling back to the flag's own text.
  const answer = preview({
    blocked: ['f'],
    people: [{ name: 'Tom', reasons: ['watchlist', 'in_progress'] }],
    items: [
      {
        ...{ item_id: 'f', title: 'Salt', bytes: 1, automation_connected: true, shared_count: 1 },
        flags: ['watchlist', 'scheduled', 'toString' as CleanupFlag],
      },
    ],
  })
  const sheet = await openDelete({}, answer, { 'POST /admin/cleanup/apply': undefined })
  expect(sheet.text()).toContain('Tom: On a watchlist, In progress')
  expect(sheet.text()).toContain('is protected: On a watchlist, toString.')
  expect(sheet.text()).toContain('1 more episode is in the same file')
  const remove = sheet.getByRole('button', { name: 'Delete now' })
  await sheet.getByRole('checkbox', { name: 'I have seen the preview.' }).click()
  await expect.element(remove).toBeDisabled()
  await sheet.getByRole('checkbox', { name: 'Override protection' }).click()
  await remove.click()
  await expect.element(sheet.getByRole('status')).toHaveTextContent('The deletion is queued.')
  expect(sheet.onchange).toHaveBeenCalledOnce()
  expect(sheet.sent.at(-1)?.body).toEqual({
    ...{ items: [{ item_id: 'f' }], override: true },
    ...{ action: 'delete', confirm: true, dry_run: false },
  })
})

test('nothing can be sent without the app that removes, and a refusal can be tried again', async () => {
  const lost = preview()
  // One missing app is enough to keep a film from being scheduled, even with the others connected
  // and the preview confirmed.
  lost.automation.radarr = false
  const without = await openDelete({}, lost)
  await without.getByRole('checkbox').click()
  await expect.element(without.getByRole('button', { name: 'Schedule in 14 days' })).toBeDisabled()
  // Both sheets would otherwise be in the page together, and a role could match controls of
  // either.
  await without.unmount()

  let answer: unknown = refusal(500, 'internal')
  const sheet = await openDelete({}, preview(), { 'POST /admin/cleanup/schedule': () => answer })
  await sheet.getByRole('checkbox').click()
  await sheet.getByRole('button', { name: 'Schedule in 14 days' }).click()
  await expect.element(sheet.getByRole('alert')).toHaveTextContent('Nothing was removed.')
  // The tick survives the refusal, so the second click needs no new confirmation.
  answer = { items: [] }
  await sheet.getByRole('button', { name: 'Schedule in 14 days' }).click()
  await expect.element(sheet.getByRole('status')).toHaveTextContent('Scheduled.')
  expect(sheet.sent.at(-1)?.body).toEqual({ items: [{ item_id: 'f' }], override: false, days: 14 })
})
