/*
 * Renders the delete sheet in a browser against canned API answers and checks both its wording and
 * the bodies it sends. `openDelete` does the common setup and returns the recorded requests
 * together with a reader for the visible text. The cases go from naming what is removed, through
 * protection and confirmation, to a missing automation app and a retry after a refusal.
 */
import { expect, test, vi } from 'vitest'
import { render } from 'vitest-browser-svelte'
import { i18n } from '#core/i18n/i18n.svelte.ts'
import type { MenuSubject } from '#core/shell/menu-subject.ts'
import { answerApi, refusal } from '#core/testing/api.ts'
import type { CleanupFlag, CleanupPreview } from '../records.ts'
import DeleteSheet from './DeleteSheet.svelte'

// The assertions compare translated text, so the catalogues have to be loaded before the first
// sheet renders.
await i18n.ready()
await i18n.ensure('browse', 'admin')

const onclose = () => {}
const preview = (more: Partial<CleanupPreview> = {}): CleanupPreview => ({
  items: [{ item_id: 's', title: 'S', flags: [], bytes: 1, automation_connected: true }],
  people: [],
  blocked: [],
  automation: { radarr: true, sonarr: true, lidarr: true, request_service: true, download_client: true },
  expected_bytes: 2_500_000_000,
  ...more,
})

/**
 * `answers` is spread after the preview, so a test can add endpoints or replace the preview's
 * answer. Whitespace is collapsed in `text` because line breaks in the markup would otherwise
 * split the expected sentences.
 */
async function openDelete(subject: Partial<MenuSubject>, answer: CleanupPreview, answers = {}) {
  const sent = answerApi({ 'POST /admin/cleanup/preview': answer, ...answers })
  const onchange = vi.fn()
  const request = { subject: { id: 'f', kind: 'film', name: 'Salt', ...subject } as const, onclose, onchange }
  const screen = await render(DeleteSheet, request)
  // The preview arrives asynchronously; without this wait the tests would read the sheet before
  // its content is there.
  await vi.waitFor(() => expect(screen.container.querySelector('.what')).not.toBeNull())
  return { ...screen, sent, onchange, text: () => screen.container.textContent?.replace(/\s+/g, ' ') ?? '' }
}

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
  // Just `/items/f` is answered, so the album gets its 12 tracks, while the series `gone` has no
  // count and its sentence leaves the number out. The 2.5 GB come from `expected_bytes`, not from
  // the item's single byte.
  const { text, sent } = await openDelete(subject, preview(), { 'GET /items/f': { child_count: 12 } })
  expect(text()).toContain(`This removes ${what}.`)
  // The first request with a body is the preview, which shows the target before anything is
  // confirmed.
  expect(sent.find(({ body }) => body)?.body).toEqual({ items: [target], override: false })
})

test('a protected title goes only over the protection, and once', async () => {
  // `scheduled` is not named as a reason for protection, and `toString` stands for a flag without
  // a label. As plain objects inherit a member of that name, the label lookup must not pick it up.
  const answer = preview({
    blocked: ['f'],
    people: [{ name: 'Tom', reasons: ['watchlist', 'in_progress'] }],
    items: [
      {
        item_id: 'f',
        title: 'Salt',
        bytes: 1,
        automation_connected: true,
        shared_count: 1,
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
  // Confirming is not enough while `blocked` has an entry; the override has to be ticked as well.
  await expect.element(remove).toBeDisabled()
  await sheet.getByRole('checkbox', { name: 'Override protection' }).click()
  await remove.click()
  await expect.element(sheet.getByRole('status')).toHaveTextContent('The deletion is queued.')
  expect(sheet.onchange).toHaveBeenCalledOnce()
  expect(sheet.sent.at(-1)?.body).toEqual({
    items: [{ item_id: 'f' }],
    override: true,
    action: 'delete',
    confirm: true,
    dry_run: false,
  })
})

test('nothing can be sent without the app that removes, and a refusal can be tried again', async () => {
  const lost = preview()
  // A film is managed by Radarr, so losing that one app blocks the sheet although the others stay
  // connected.
  lost.automation.radarr = false
  const without = await openDelete({}, lost)
  await without.getByRole('checkbox').click()
  await expect.element(without.getByRole('button', { name: 'Schedule in 14 days' })).toBeDisabled()
  // The first sheet goes before the second renders, so that the button queries cannot meet both.
  await without.unmount()

  // The handler reads this variable at each request, which lets the same sheet be refused first
  // and succeed later.
  let answer: unknown = refusal(500, 'internal')
  const sheet = await openDelete({}, preview(), { 'POST /admin/cleanup/schedule': () => answer })
  await sheet.getByRole('checkbox').click()
  await sheet.getByRole('button', { name: 'Schedule in 14 days' }).click()
  await expect.element(sheet.getByRole('alert')).toHaveTextContent('Nothing was removed.')
  answer = { items: [] }
  await sheet.getByRole('button', { name: 'Schedule in 14 days' }).click()
  await expect.element(sheet.getByRole('status')).toHaveTextContent('Scheduled.')
  expect(sheet.sent.at(-1)?.body).toEqual({ items: [{ item_id: 'f' }], override: false, days: 14 })
})
