import { describe, expect, onTestFinished, test, vi } from 'vitest'
import { page } from 'vitest/browser'
import { render } from 'vitest-browser-svelte'
import { router } from '#core/app/router.svelte.ts'
import { session } from '#core/app/session.svelte.ts'
import { i18n } from '#core/i18n/i18n.svelte.ts'
import { answerApi, refusal } from '#core/testing/api.ts'
import Auth from './Auth.svelte'
import { DeviceCodeSignIn } from './device-code.svelte.ts'
import { Invitation } from './invitation.svelte.ts'
import ResetPassword from './ResetPassword.svelte'

await i18n.ready()
await i18n.ensure('auth', 'recovery')

const signIn = (id: string) => ({ account: { id, session_id: id } })

test('a new password removes the passkey that was unticked, and keeps the other', async () => {
  const passkey = (id: string) => ({ id, kind: 'passkey', name: id, added_at: '2026-03-01T10:00:00Z' })
  const sent = answerApi({
    'POST /auth/password/reset/methods': { items: [passkey('Mine'), passkey('Strange')], drops_all: false },
    'POST /auth/password/reset/confirm': undefined,
  })
  router.go('/reset-password?token=t')
  await render(ResetPassword)
  await page.getByRole('checkbox', { name: /Strange/ }).click()
  await page.getByLabelText('New password').fill('long enough')
  await page.getByLabelText('Once more').fill('long enough')
  await page.getByRole('button', { name: 'Save password' }).click()
  await expect.element(page.getByRole('heading', { name: 'Password updated' })).toBeVisible()
  expect(sent.at(-1)?.body).toMatchObject({ keep_methods: ['Mine'], remove_methods: ['Strange'] })
})

test('an invitation is accepted once, also when the sign-in after it must be repeated', async () => {
  const logins = [refusal(503, 'unavailable'), signIn('sasha')]
  const sent = answerApi({
    'GET /invites/t': { email_hint: 's…@orvan.test' },
    'POST /invites/t': { email: 'sasha@orvan.test' },
    'POST /auth/password/login': () => logins.shift(),
  })
  router.go('/invite?token=t')
  const invitation = new Invitation()
  await expect.poll(() => invitation.landing).toBeDefined()
  const submit = () => Object.assign(invitation, { name: 'Sasha', password: 'long enough' }).signUp()
  await submit()
  expect(invitation.failure).toBeDefined()
  await submit()
  expect(session.account?.id).toBe('sasha')
  expect(sent.filter(({ call }) => call === 'POST /invites/t')).toHaveLength(1)
})

test('an invitation that could not be read is not called dead, and can be read again', async () => {
  const answers = [refusal(503, 'unavailable'), refusal(410, 'invite_used')]
  answerApi({ 'GET /invites/t': () => answers.shift() })
  router.go('/invite?token=t')
  await render(Auth)
  await page.getByRole('button', { name: 'Try again' }).click()
  await expect.element(page.getByRole('heading', { name: 'This link no longer works' })).toBeVisible()
  await expect.element(page.getByRole('button', { name: 'Try again' })).not.toBeInTheDocument()
})

test('the focus goes along with the steps of a sign-in', async () => {
  answerApi({ 'POST /auth/password/login': { challenge: 'c', email: 'tom@orvan.test' } })
  router.go('/signin')
  await render(Auth)
  await page.getByLabelText('E-mail').fill('tom@orvan.test')
  await page.getByLabelText('Password', { exact: true }).fill('slow train')
  await page.getByRole('button', { name: 'Sign in', exact: true }).click()
  await expect.element(page.getByLabelText('Code from the e-mail')).toHaveFocus()
  await page.getByRole('button', { name: 'Back' }).click()
  await expect.element(page.getByLabelText('E-mail')).toHaveFocus()
})

describe('a device code', () => {
  async function waitWith(...polls: object[]) {
    let codes = 0
    answerApi({
      'POST /auth/device/start': () => ({
        device_code: `d${++codes}`,
        verification_uri_complete: '/link',
        interval_s: 5,
      }),
      'POST /auth/device/poll': () => polls.shift() ?? { status: 'pending' },
    })
    const flow = new DeviceCodeSignIn()
    vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] })
    onTestFinished(() => {
      flow.close()
      vi.useRealTimers()
    })
    await flow.start()
    const soon = (check: () => void) =>
      vi.waitFor(async () => {
        await vi.advanceTimersByTimeAsync(1000)
        check()
      })
    return { flow, soon }
  }

  test('that has expired gives way to a new one', async () => {
    const { flow, soon } = await waitWith({ status: 'expired' })
    await soon(() => expect([flow.phase, flow.code?.device_code]).toEqual(['waiting', 'd2']))
  })

  test('that was denied is taken off the screen', async () => {
    const { flow, soon } = await waitWith({ status: 'denied' })
    await soon(() => expect([flow.phase, flow.code]).toEqual(['denied', undefined]))
  })

  test('is still waited for after a poll that failed', async () => {
    const { flow, soon } = await waitWith(refusal(500, 'internal'), { status: 'approved', sign_in: signIn('tv') })
    await soon(() => expect(session.account?.id).toBe('tv'))
    expect(flow.code?.device_code).toBe('d1')
  })
})
