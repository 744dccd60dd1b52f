/*
 * Walks through the proof dialog in a browser against canned API answers, checking what the
 * waiting promise yields and which requests went out. A dialog's promise stays open until somebody
 * acts, so these tests start `stepUp`, `confirmPINReset` or `withStepUp` without awaiting it, work
 * on the page and then await the answer. The `retry` tests need no dialog, as they pass in their
 * own `ask`. The shared promise and the note of a decline live in the module and outlast a test,
 * so a test has to close its dialog and the `retry` group presses a button after each case.
 */
import { afterEach, beforeEach, describe, expect, test, vi } from 'vitest'
import { page, userEvent } from 'vitest/browser'
import { ApiError, hasCode } from '#core/api/client.ts'
import { router } from '#core/app/router.svelte.ts'
import { type Account, session } from '#core/app/session.svelte.ts'
import { i18n } from '#core/i18n/i18n.svelte.ts'
import { answerApi, refusal } from '#core/testing/api.ts'
import { deferred } from '#core/testing/deferred.ts'
import { allAnswered } from '#core/testing/traffic.ts'
import { withStepUp } from './protection/with-step-up.ts'
import { confirmPINReset, retry, stepUp } from './step-up.ts'

const button = (name: string) => page.getByRole('button', { name, exact: true })
/**
 * A locator is looked up anew at each use, so it can be made before any dialog is open.
 */
const dialog = page.getByRole('dialog')

// The promise is returned so that Vitest waits for the texts; opening the dialog loads 'account'
// and 'server' itself, but not 'profiles'.
beforeEach(() => i18n.ensure('profiles'))

test('everyone who waits shares one dialog, whose typed code is sent without the spaces around it', async () => {
  // Counts the proofs sent: the first finds 0 and is refused with two tries left, the second finds
  // 1 and is accepted.
  let codes = 0
  const sent = answerApi({
    'POST /me/security/code': { challenge: 'c1', email: 'anna@example.org' },
    'POST /me/step-up': () => (codes++ ? undefined : refusal(422, 'code_invalid', { left: 2 })),
  })
  // The second call joins the dialog that the first one opens, so its own 'passkey' is not looked
  // at and the choice comes from 'code,password'.
  const answers = Promise.all([stepUp('code,password'), stepUp(['passkey'])])
  await button('Send a code by e-mail').click()
  await expect.element(page.getByText('anna@example.org')).toBeVisible()
  await userEvent.type(page.getByLabelText('Code from the e-mail'), ' 123 456 {Enter}')
  await expect.element(page.getByRole('alert')).toHaveTextContent('Tries left: 2')
  await userEvent.keyboard('{Shift}{Enter}')
  expect(await answers).toEqual([true, true])
  await expect.element(dialog).not.toBeInTheDocument()
  // The space inside the code is kept; those at its ends are gone.
  expect(sent.at(-1)?.body).toEqual({ code: { challenge: 'c1', code: '123 456' } })
})

test('a code that no longer works leads back to the choice', async () => {
  answerApi({
    'GET /me/security': { proofs: ['code'] },
    'POST /me/security/code': { challenge: 'c1', email: 'a@b.c' },
    'POST /me/step-up': refusal(422, 'challenge_invalid'),
  })
  // Without kinds the dialog offers what 'GET /me/security' lists, here the code alone.
  const answer = stepUp()
  await button('Send a code by e-mail').click()
  await button('Confirm').click()
  await expect.element(button('Send a code by e-mail')).toBeVisible()
  await button('Cancel').click()
  expect(await answer).toBe(false)
})

test('a passkey that the browser has confirmed after "Cancel" is not sent', async () => {
  // Stays pending until the test resolves it, which leaves time to cancel while the browser is
  // still asking.
  const confirmed = deferred<Credential>()
  const ask = vi.spyOn(navigator.credentials, 'get').mockReturnValue(confirmed.promise)
  const sent = answerApi({
    'POST /auth/passkey/login/start': { challenge_id: 'c', options: { challenge: 'AAEC', allowCredentials: [] } },
  })
  const answer = stepUp('passkey')
  await button('Use a passkey').click()
  // Cancelling any earlier could come before the browser was asked, and the late confirmation
  // would then not be tested.
  await expect.poll(() => ask.mock.calls.length).toBe(1)
  await button('Cancel').click()
  expect(await answer).toBe(false)
  const bytes = new ArrayBuffer(1)
  const response = { clientDataJSON: bytes, authenticatorData: bytes, signature: bytes }
  const getClientExtensionResults = vi.fn(() => ({}))
  confirmed.resolve({ id: 'k', type: 'public-key', rawId: bytes, response, getClientExtensionResults } as Credential)
  // A call of this function shows that the late credential has been taken up. Without waiting for
  // it, the check of the requests below could pass merely by running too early.
  await expect.poll(() => getClientExtensionResults.mock.calls.length).toBe(1)
  await allAnswered()
  expect(sent.map(({ call }) => call)).toEqual(['POST /auth/passkey/login/start'])
})

test('who can only prove it by signing in again is signed out on the way there', async () => {
  session.signedIn({ id: 'a', session_id: 's' } as Account)
  router.go('/admin')
  const sent = answerApi({ 'POST /auth/logout': undefined })
  const answer = stepUp('provider')
  const link = page.getByRole('link', { name: 'Sign in again' })
  // The page the user was on travels along as `next`, with its slash encoded, so that signing in
  // can lead back to '/admin'.
  await expect.element(link).toHaveAttribute('href', '/signin?next=%2Fadmin')
  await link.click()
  expect(await answer).toBe(false)
  expect(sent.map(({ call }) => call)).toEqual(['POST /auth/logout'])
  expect([router.path + router.search, session.status]).toEqual(['/signin?next=%2Fadmin', 'anonymous'])
})

describe('a forgotten PIN', () => {
  test('is reset by the proof itself, and not given up halfway', async () => {
    // 'provider' is filtered out for a recovery, which leaves the password as the one kind to
    // choose.
    answerApi({ 'GET /me/security': { proofs: ['password', 'provider'] } })
    // Holds `submit` open, so that the test can try both ways out, the button and Escape, while
    // the proof is under way.
    const sending = deferred()
    const proofs: unknown[] = []
    const submit = (proof: unknown) => {
      proofs.push(proof)
      return sending.promise
    }
    const answer = confirmPINReset({ name: 'Max', submit }, new AbortController().signal)
    await button('Use my password').click()
    await userEvent.keyboard('secret{Enter}')
    await expect.element(button('Cancel')).toBeDisabled()
    await userEvent.keyboard('{Escape}')
    await expect.element(dialog).toBeVisible()
    sending.resolve()
    expect(await answer).toBe(true)
    // One proof, handed to `submit` itself; no answer for 'POST /me/step-up' is set up here.
    expect(proofs).toEqual([{ password: 'secret' }])
  })

  test('is left alone when its screen is gone', async () => {
    answerApi({ 'GET /me/security': { proofs: ['provider'] } })
    const screen = new AbortController()
    const answer = confirmPINReset({ name: 'Max', submit: async () => {} }, screen.signal)
    // The dialog has to be open before the abort. Otherwise the early check of `signal.aborted`
    // would answer, and the listener that closes an open dialog would go untested.
    await expect.element(page.getByText(/There is no password/)).toBeVisible()
    screen.abort()
    expect(await answer).toBe(false)
    await expect.element(dialog).not.toBeInTheDocument()
  })
})

describe('retry', () => {
  // The listener that ends a decline sits on the window and looks for a pressed control, so the
  // button must be in the document when it is clicked.
  const pressSomething = () => {
    const pressed = document.body.appendChild(document.createElement('button'))
    pressed.click()
    pressed.remove()
  }
  // Or whoever declined in one test would not be asked in the next.
  afterEach(pressSomething)
  const again = async () => Response.json('again')

  test.each([
    ['another refusal', refusal(403, 'forbidden'), true, { code: 'forbidden' }],
    ['a refusal of an account action', refusal(403, 'reauth_required'), true, { code: 'reauth_required' }],
    ['a refused proof', refusal(403, 'step_up_required'), false, { code: 'step_up_required' }],
    ['an accepted proof', refusal(403, 'step_up_required'), true, 'again'],
  ])('after %s', async (_, answer, proven, body) => {
    // The first two rows would accept a proof and still get their refusal back, because a code
    // other than 'step_up_required' returns before `ask`. The last two differ in `proven` alone:
    // false hands back the refusal, true yields the answer of `again`.
    const result = await retry(answer, again, async () => proven)
    expect(await result.json()).toEqual(typeof body === 'string' ? body : expect.objectContaining(body))
  })

  test('who has put the dialog away is asked again only after a press', async () => {
    const ask = vi.fn(async () => false)
    const refused = () => retry(refusal(403, 'step_up_required'), again, ask)
    await refused()
    // Returns the refusal without calling `ask`, as the first call has noted the decline; the
    // count stays at 1 until the press.
    await refused()
    expect(ask).toHaveBeenCalledOnce()
    pressSomething()
    await refused()
    expect(ask).toHaveBeenCalledTimes(2)
  })

  test('a body that is no JSON is handed back unread', async () => {
    const answer = new Response('<p>', { status: 403 })
    // `retry` parses a clone, so the original body can still be read here.
    expect(await (await retry(answer, again, async () => true)).text()).toBe('<p>')
  })
})

test('an action that is refused again after a proof is not asked for another one', async () => {
  answerApi({ 'GET /me/security': { proofs: ['password'] }, 'POST /me/step-up': undefined })
  let runs = 0
  const action = async () => {
    runs++
    throw new ApiError({ status: 403, code: 'reauth_required', messageKey: 'error.reauth_required' })
  }
  // The rejection is turned into a value at once, so that it cannot surface as unhandled while the
  // test is still busy with the dialog.
  const outcome = withStepUp(action).catch((error) => error)
  await button('Use my password').click()
  await userEvent.keyboard('secret{Enter}')
  expect(hasCode(await outcome, 'reauth_required')).toBe(true)
  // One run before the proof and one after it; the second refusal goes to the caller.
  expect(runs).toBe(2)
})
