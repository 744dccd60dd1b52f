/*
 * Runs the admin console in a real browser against canned API answers and checks how it halts when
 * the server refuses a call. Most cases let a call be refused, look for the note with its "Try
 * again" button, then restore the answer and go on. Others check what has to survive a halt: an
 * edited form, the focus, an open sheet. Polling is set off by hand with `visibilitychange`
 * events, so no test waits for a timer.
 */
import { createRawSnippet } from 'svelte'
import { beforeEach, expect, test } from 'vitest'
import { page } from 'vitest/browser'
import { render } from 'vitest-browser-svelte'
import { router } from '#core/app/router.svelte.ts'
import { i18n } from '#core/i18n/i18n.svelte.ts'
import { features } from '#core/shell/features.ts'
import { answerApi, refusal, type Sent } from '#core/testing/api.ts'
import { allAnswered } from '#core/testing/traffic.ts'
import Sheet from '#core/ui/Sheet.svelte'
import Admin from './Admin.svelte'

await i18n.ready()
// Loaded before any test runs, because the tests look for translated texts and call `i18n.t`
// themselves.
await i18n.ensure('admin', 'server', 'notifications')
beforeEach(() => {
  // By default the step-up succeeds at once and its retry hands back the answer it was given. Set
  // again before each test, since one of them replaces it.
  features.stepUp = async () => ({ retry: async (answer) => answer })
})

const updates = {
  updater: { configured: true, reachable: true, feed_configured: true, image_pins_disabled: false },
  services: [{ service: 'orvan', mode: 'notify', current: '1.0.0', target: '2.0.0', can_apply: true }],
  history: [],
  matrix: { orvan: '1.0.0', services: [] },
  time_zone: 'UTC',
}
/**
 * An exact match keeps a longer label that merely contains the name from being found as well.
 */
const button = (name: string) => page.getByRole('button', { name, exact: true })

/**
 * Resolves only once the sheet's button is visible, so a caller can rely on the sheet being open.
 */
async function openSheet(name: string) {
  const children = createRawSnippet(() => ({ render: () => `<button>${name}</button>` }))
  const sheet = await render(Sheet, { title: 'Sheet', onclose() {}, children })
  await expect.element(button(name)).toBeVisible()
  return sheet
}

/** On the updates tab. */
function open() {
  let refuses = false
  let refused: string[] = []
  // Decides at the time of each call, not when the answers are set up, so the same handler can
  // refuse first and answer later. Refused calls are noted for `refuse` to wait on.
  const unlessRefused = (data: object) => (request: Sent) => {
    if (!refuses) return data
    refused.push(request.call)
    return refusal(403, 'forbidden')
  }
  answerApi({ 'GET /admin/updates': unlessRefused(updates), 'GET /admin/health': unlessRefused({}) })
  router.go('/admin/updates')
  return {
    /** Until it has met a call. */
    async refuse(call: string, begin: () => unknown) {
      ;[refuses, refused] = [true, []]
      await begin()
      // Waits until the named call has really been refused; lifting the refusal sooner could let
      // that call through.
      await expect.poll(() => refused).toContain(call)
      refuses = false
    },
  }
}

test('what a tab was refused is read once the console is tried again', async () => {
  const { refuse } = open()
  await refuse('GET /admin/updates', () => render(Admin))
  await button('Try again').click()
  await expect.element(button('Check now')).toBeVisible()
})

test('a tab that reads for itself halts the console, too, and is read again', async () => {
  // The handler reads this variable on every call, so assigning to it later changes the next
  // answer.
  let answer: unknown = refusal(403, 'forbidden')
  answerApi({ 'GET /admin/oidc-providers': () => answer })
  router.go('/admin?tab=signin')
  await render(Admin)
  await expect.element(page.getByText(i18n.t('admin.forbidden'))).toBeVisible()
  answer = { items: [] }
  await button('Try again').click()
  await expect.element(button(i18n.t('admin.oidc.add'))).toBeVisible()
})

test('a save that halts the console keeps its form and its place, and says nothing of it once the console goes on', async () => {
  const rules = { cpu_pct: 90, gpu_pct: 95, sustained_minutes: 10, clear_margin_pct: 5 }
  const inForce = { rules: { ...rules, free_space_pct: 10, free_space_bytes: 0, failed_jobs: 10 }, saved: false }
  answerApi({
    'GET /admin/alerts': { firing: [], history: [] },
    'GET /admin/alerts/rules': { ...inForce, defaults: inForce.rules },
    'PUT /admin/alerts/rules': refusal(403, 'step_up_required'),
  })
  // Opens a second sheet and closes it again before the step-up resolves, which takes the focus
  // away from the form. The check on the focus at the end depends on that.
  features.stepUp = async () => {
    const proof = await openSheet('Use my password')
    await proof.unmount()
    return { retry: async (answer) => answer }
  }
  router.go('/admin?tab=alerts')
  await render(Admin)
  const field = page.getByRole('textbox').first()
  // 55 differs from every rule the server sends, so finding it later proves that the form was kept
  // and not filled anew.
  await field.fill('55')
  await button('Save rules').click()
  await button('Try again').click()
  await expect.element(field).toHaveValue('55')
  await expect.element(button('Save rules')).toHaveFocus()
  await expect.element(page.getByText(i18n.t('error.step_up_required'))).not.toBeInTheDocument()
})

test('a sheet that is open when the console halts stays in sight, and the note follows it', async () => {
  const { refuse } = open()
  await render(Admin)
  await button('Update to 2.0.0').click()
  // The updates have been read by now, so here it is the health poll that meets the refusal while
  // the sheet is open.
  await refuse('GET /admin/health', () => document.dispatchEvent(new Event('visibilitychange')))
  await button('Cancel').click()
  await expect.element(button('Try again')).toBeVisible()
})

test('a sheet that opens over the note leaves it standing', async () => {
  const { refuse } = open()
  await refuse('GET /admin/updates', () => render(Admin))
  await expect.element(button('Try again')).toBeVisible()
  // Holds the DOM element itself. A locator would search again and also accept a button that had
  // been rendered anew.
  const again = button('Try again').element()
  await openSheet('Switch profile')
  expect(again.isConnected).toBe(true)
})

test.each([
  ['/admin?tab=jobs', 'GET /admin/jobs?limit=50', { items: [] }],
  ['/admin?tab=alerts', 'GET /admin/alerts', { firing: [], history: [] }],
  ['/admin/security', 'GET /admin/geoip', { enabled: true, provider: 'dbip', license_key_set: false }],
])('behind the note %s asks the server nothing more until it is tried again', async (path, call, answer) => {
  const answers: Parameters<typeof answerApi>[0] = { [call]: answer, 'GET /admin/health': {} }
  const sent = answerApi(answers)
  const asked = () => sent.filter((each) => each.call === call).length
  const poll = () => document.dispatchEvent(new Event('visibilitychange'))
  router.go(path)
  await render(Admin)
  await expect.poll(asked).toBeGreaterThan(0)
  await allAnswered()
  // Changes the very object that was passed to `answerApi`, so the calls that follow are refused
  // without setting up the API again.
  Object.assign(answers, { [call]: refusal(403, 'forbidden'), 'GET /admin/health': refusal(403, 'forbidden') })
  poll()
  await expect.element(button('Try again')).toBeVisible()
  await allAnswered()

  // Counted only after all traffic has settled, so that a late request from before the halt is not
  // taken for a new one.
  const before = asked()
  // A poll that is still at its refusal lets the first of them pass.
  for (let turn = 0; turn < 3; turn++) {
    poll()
    await allAnswered()
  }
  expect(asked()).toBe(before)
  Object.assign(answers, { [call]: answer, 'GET /admin/health': {} })
  await button('Try again').click()
  // Shows that the silence was due to the halt: once tried again, the tab asks the server anew.
  await expect.poll(asked).toBeGreaterThan(before)
})
