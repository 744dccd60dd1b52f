import { expect, test } from 'vitest'
import { activeProfile } from '#core/app/profiles.svelte.ts'
import { router } from '#core/app/router.svelte.ts'
import { bumpScope } from '#core/app/scope.ts'
import { session } from '#core/app/session.svelte.ts'
import { answerApi } from '#core/testing/api.ts'
import { askAhead, readRows } from './ahead.ts'

test.each([
  ['nobody else came', () => {}, 1],
  ['another profile was chosen', bumpScope, 2],
  ['somebody else signed in', () => session.anonymous(), 2],
])('rows asked for ahead are shown once: %s', async (_, happens, asked) => {
  router.go('/home')
  const sent = answerApi({ 'GET /me/home?limit=12': { rows: [] } })
  askAhead()
  happens()
  await readRows()
  expect(sent).toHaveLength(asked)
  await readRows()
  expect(sent).toHaveLength(asked + 1)
})

test('a start elsewhere, or with the profile known, asks nothing ahead', () => {
  const sent = answerApi({})
  router.go('/search')
  askAhead()
  router.go('/home')
  activeProfile.status = 'ready'
  askAhead()
  expect(sent).toEqual([])
})
