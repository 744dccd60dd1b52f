/*
 * Runs the whole setup page in a real browser against canned answers, for what only the rendered
 * page can show: focus, read-only fields, layout and the timing of taps. Each test sets the
 * answers and the address before it renders. Deferred answers hold a request open, so that the
 * page can be looked at in between.
 */
import { expect, test } from 'vitest'
import { page } from 'vitest/browser'
import { render } from 'vitest-browser-svelte'
import { router } from '#core/app/router.svelte.ts'
import { i18n } from '#core/i18n/i18n.svelte.ts'
import { answerApi, refusal } from '#core/testing/api.ts'
import { deferred } from '#core/testing/deferred.ts'
import Setup from './Setup.svelte'

/**
 * The exact match keeps 'Check' from also finding 'Checking…'.
 */
const button = (name: string) => page.getByRole('button', { name, exact: true })

test('a field can be edited during a test but not during a save, and a refused one takes the focus', async () => {
  const [checking, saving] = [deferred<Response>(), deferred<Response>()]
  answerApi({
    'GET /setup': { completed: false, admin_created: true, steps: [], services: [] },
    'POST /setup/tmdb/test': () => checking.promise,
    'PUT /setup/tmdb': () => saving.promise,
  })
  await i18n.ready()
  await i18n.ensure('setup', 'server')
  router.go('/setup/tmdb', true)
  await render(Setup)
  const key = page.getByRole('textbox', { name: 'TMDB API key' })

  await key.fill('a key')
  await button('Check').click()
  await expect.element(button('Checking…')).toBeVisible()
  await expect.element(key).not.toHaveAttribute('readonly')
  // The path '/api_key' has a slot on this step, which is how the refusal finds the field to
  // focus.
  const fields = [{ field: '/api_key', code: 'invalid' }]
  const refused = { code: 'validation_failed', message_key: 'error.validation_failed', request_id: 'r', fields }
  checking.resolve(Response.json(refused, { status: 422 }))
  await expect.element(key).toHaveFocus()

  await button('Next').click()
  await expect.element(key).toHaveAttribute('readonly')
  // A failed save must unlock the field and leave the typed key, so that Next can be pressed
  // again.
  saving.resolve(refusal(500, 'internal'))
  await expect.element(key).not.toHaveAttribute('readonly')
  await expect.element(key).toHaveValue('a key')
})

test('a step that could not be loaded says so in the middle, not in the place of the list beside it', async () => {
  await page.viewport(1280, 800)
  answerApi({ 'GET /setup': () => refusal(500, 'internal') })
  await i18n.ready()
  router.go('/setup/tmdb', true)
  await render(Setup)
  const again = button(i18n.t('crash.retry'))
  await expect.element(again).toBeVisible()
  const { left, right } = again.element().getBoundingClientRect()
  // With 0 digits the two middles may differ by less than half a pixel.
  expect((left + right) / 2).toBeCloseTo(document.documentElement.clientWidth / 2, 0)
})

// Its clock runs ahead, so no true click may follow.
test('a slow double tap on Next does not press that of the step which it has opened', async () => {
  const sent = answerApi({
    'GET /setup': { completed: false, admin_created: true, steps: [], services: [] },
    'PUT /setup/google-oauth': {},
    'PUT /setup/tmdb': {},
  })
  await i18n.ready()
  await i18n.ensure('setup', 'server')
  router.go('/setup/google_oauth', true)
  await render(Setup)
  const key = page.getByRole('textbox', { name: 'TMDB API key' })
  async function tapNext(timeStamp: number) {
    await expect.element(button('Next')).toBeEnabled()
    for (const event of [
      new PointerEvent('pointerdown', { bubbles: true, pointerType: 'touch' }),
      new MouseEvent('click', { bubbles: true, cancelable: true, detail: 1 }),
    ])
      button('Next')
        .element()
        .dispatchEvent(Object.defineProperty(event, 'timeStamp', { value: timeStamp }))
  }
  const start = performance.now() + 10_000

  await tapNext(start)
  await expect.element(key).toBeVisible()
  // This tap comes 400 ms after the first and must do nothing. The one at 1000 ms counts again, so
  // the key goes out exactly once.
  await tapNext(start + 400)
  await key.fill('a key')
  await tapNext(start + 1000)
  await expect.poll(() => router.path).toBe('/setup/summary')
  expect(sent.filter(({ call }) => call === 'PUT /setup/tmdb').map(({ body }) => body)).toEqual([{ api_key: 'a key' }])
})
