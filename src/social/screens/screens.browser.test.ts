/*
 * Renders the friends, recommendations and watchlist screens against canned API answers and checks
 * what stays on show when requests fail, rows repeat or pages run out. Answers given as functions,
 * or kept in a variable, change while a screen is open, so one test can play a failure and then a
 * recovery. Texts are matched in English, so the translations are loaded before the first render.
 */
import type { Component } from 'svelte'
import { expect, test, vi } from 'vitest'
import { render } from 'vitest-browser-svelte'
import { profileState } from '#core/app/profiles.svelte.ts'
import { i18n } from '#core/i18n/i18n.svelte.ts'
import { itemMenu } from '#core/shell/item-menu.svelte.ts'
import { answerApi, refusal } from '#core/testing/api.ts'
import { Reading } from '#core/ui/reading.svelte.ts'
import FriendsScreen from './FriendsScreen.svelte'
import RecommendationsScreen from './RecommendationsScreen.svelte'
import WatchlistScreen from './WatchlistScreen.svelte'

await i18n.ready()
await i18n.ensure('social', 'screens', 'browse')

const film = (id: string) => ({ id, kind: 'film', name: `Film ${id}`, runtime_s: 100 })
/**
 * The name doubles as the profile id, so two friends made with one name are the same person to the
 * screen.
 */
const friend = (name: string) => ({ profile_id: name, name, color: '#fff' })
const recommendation = (id: string) => ({ id, item: film(id), from: friend(id), at: '2026-05-01T00:00:00Z' })
const comeBack = () => document.dispatchEvent(new Event('visibilitychange'))

test('friends are read again, and a refresh that fails keeps what is shown', async () => {
  const load = vi.spyOn(Reading.prototype, 'load')
  const onTwoDevices = [1, 2].map((position_s) => ({ friend: friend('Tom'), item: film('a'), position_s }))
  let watching = onTwoDevices
  let lists: unknown = { lists: [] }
  answerApi({
    'GET /me/friends?limit=50': () => ({ watching, recent: [] }),
    'GET /me/friends/lists?limit=50': () => lists,
  })
  const screen = await render(FriendsScreen)
  await expect.element(screen.getByRole('link', { name: 'Open Film a' })).toBeVisible()

  watching = []
  // The friends answer is now empty, but the lists are refused, and one refusal rejects the
  // combined read, so the film has to stay.
  lists = refusal(500, 'internal')
  comeBack()
  // Index 1 is the second load, begun by coming back. Without this wait the next check could pass
  // before the refresh had ended.
  await load.mock.results[1]?.value
  await expect.element(screen.getByRole('link', { name: 'Open Film a' })).toBeVisible()
  expect(screen.getByRole('alert').elements()).toEqual([])

  lists = { lists: [] }
  comeBack()
  await expect.element(screen.getByText('No one is watching right now.')).toBeVisible()
})

test.each([FriendsScreen, RecommendationsScreen] as Component[])(
  'a kids profile asks for nothing of others (%#)',
  async (Screen) => {
    // Set before rendering, since the screen must hold back its very first request too.
    vi.spyOn(profileState, 'kids', 'get').mockReturnValue(true)
    const sent = answerApi({})
    const screen = await render(Screen)
    comeBack()
    await expect.element(screen.getByText('not shown on a kids profile')).toBeVisible()
    expect(sent).toEqual([])
  },
)

test('after the last loaded recommendation the next page comes, and "nothing" is said only at the end', async () => {
  let rest: unknown = refusal(500, 'internal')
  answerApi({
    'GET /me/recommendations?limit=30': { items: [recommendation('a')], next_cursor: 'n' },
    'GET /me/recommendations?limit=30&cursor=n': () => rest,
    'DELETE /me/recommendations/a': undefined,
    'DELETE /me/recommendations/b': refusal(404, 'not_found'),
  })
  const screen = await render(RecommendationsScreen)
  const dismiss = (name: string) =>
    screen.getByRole('button', { name: `Dismiss the recommendation of ${name}` }).click()
  await dismiss('a')
  // Removing "a" succeeded and left no rows, so the next page was fetched at once and refused. One
  // message serves both kinds of failure.
  await expect.element(screen.getByRole('alert')).toHaveTextContent('The recommendation was not changed.')
  expect(screen.getByText('Nothing recommended yet').elements()).toEqual([])

  // No cursor follows, so this page is the last. The repeated "b" must become one row, or the
  // button lookup would match two.
  rest = { items: [recommendation('b'), recommendation('b')] }
  await screen.getByRole('button', { name: 'Show more' }).click()
  // The server answers 404 here, which has to count as removed.
  await dismiss('b')
  await expect.element(screen.getByText('Nothing recommended yet')).toBeVisible()
})

test('the watchlist counts what is loaded, and a title that is gone already counts as removed', async () => {
  const answers: Parameters<typeof answerApi>[0] = {
    'GET /me/watchlist?limit=50': { items: [{ item: film('a') }], next_cursor: 'n' },
    'GET /me/watchlist?limit=50&cursor=n': { items: [{ item: film('a') }, { item: film('b') }] },
  }
  answerApi(answers)
  const screen = await render(WatchlistScreen)
  const remove = (id: string) => screen.getByRole('button', { name: `Remove Film ${id} from the watchlist` }).click()
  await screen.getByRole('button', { name: 'Show more' }).click()
  // "a" comes on both pages, so three received rows count as two titles.
  await expect.element(screen.getByText('2 titles')).toBeVisible()
  answers['DELETE /me/watchlist/a'] = refusal(500, 'internal')
  await remove('a')
  await expect.element(screen.getByRole('alert')).toHaveTextContent('The watchlist was not changed.')
  delete answers['DELETE /me/watchlist/a']
  await remove('a')
  await expect.element(screen.getByText('1 title', { exact: true })).toBeVisible()
  expect(screen.getByRole('alert').elements()).toEqual([])

  await screen.getByRole('link', { name: 'Film b' }).hover()
  await screen.getByRole('button', { name: 'Actions for Film b' }).click()
  // Tells the screen that the title was removed elsewhere. The row goes without a DELETE from the
  // list, and as no page is left the empty text appears.
  itemMenu.request?.onlater?.(false)
  await expect.element(screen.getByText('Your watchlist is empty')).toBeVisible()
})
