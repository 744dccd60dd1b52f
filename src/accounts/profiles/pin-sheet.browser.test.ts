/*
 * Enters PINs and passwords into the sheet by keypad and keyboard and checks what reaches
 * `submit`, what the alert says and where the focus goes. `submit` stands for the server: it
 * resolves, rejects with an `ApiError`, or waits on a `deferred` so that a test can act while the
 * check is running. `ondone` is one mock for all tests and is cleared before each.
 */
import { beforeEach, expect, onTestFinished, test, vi } from 'vitest'
import { page, userEvent } from 'vitest/browser'
import { render } from 'vitest-browser-svelte'
import { ApiError } from '#core/api/client.ts'
import { i18n } from '#core/i18n/i18n.svelte.ts'
import { deferred } from '#core/testing/deferred.ts'
import { focusMoves } from '#core/testing/focus-moves.ts'
import type { ProfileProof } from '../records.ts'
import PinSheet from './PinSheet.svelte'

/**
 * Exact, so that a name is not also found as part of a longer one.
 */
const button = (name: string) => page.getByRole('button', { name, exact: true })
const confirm = button('Confirm')
const alert = page.getByRole('alert')
const refusal = (status: number, code: string, params = {}) =>
  new ApiError({ status, code, messageKey: `error.${code}`, params })

const ondone = vi.fn()

async function open(submit: (proof: ProfileProof) => Promise<unknown> = async () => {}) {
  // Closes as a real owner would, by taking the sheet away; `sheet` is set by the time this can be
  // called.
  const onclose = () => void sheet.unmount()
  const sheet = await render(PinSheet, { title: 'PIN', lead: 'Enter it', submit, ondone, onclose })
}

beforeEach(async () => {
  ondone.mockClear()
  await i18n.ensure('profiles', 'server')
})

test('takes four to eight digits from the keypad and the keyboard', async () => {
  const proofs: ProfileProof[] = []
  await open(async (proof) => proofs.push(proof))
  await button('7').click()
  await userEvent.keyboard('12')
  // 7, 1 and 2 make three digits, one short of the least.
  await expect.element(confirm).toBeDisabled()
  // The 9 typed with Control is ignored. 3 to 7 fill the entry to `71234567`, and the 8 no longer
  // fits; Backspace then leaves `7123456`.
  await userEvent.keyboard('{Control>}9{/Control}345678')
  await expect.element(page.getByText('8 digits entered')).toBeInTheDocument()
  await userEvent.keyboard('{Backspace}{Enter}')
  await expect.poll(() => proofs).toEqual([{ pin: '7123456' }])
  expect(ondone).toHaveBeenCalledOnce()
})

test('a refused PIN is gone, and its message with the next digit', async () => {
  await open(() => Promise.reject(refusal(403, 'invalid_pin')))
  await userEvent.keyboard('1234{Enter}')
  await expect.element(alert).toHaveTextContent('Wrong PIN.')
  await expect.element(page.getByText('0 digits entered')).toBeInTheDocument()
  await userEvent.keyboard('1')
  // The alert stays in the document and only loses its text.
  await expect.element(alert).toHaveTextContent('')
})

test('while a PIN is checked the focus goes nowhere else, and after a refusal back to the entry', async () => {
  const answer = deferred()
  await open(() => answer.promise)
  await userEvent.keyboard('1234')
  await expect.element(confirm).toHaveFocus()
  // Recording starts once "Confirm" has the focus, so the list holds only the moves caused by
  // sending and refusal. Disabling the focused button must not add one; the single move expected
  // is to the entry around the digit count.
  const moves = focusMoves()
  await userEvent.keyboard('{Enter}')
  await expect.element(confirm).toBeDisabled()
  answer.reject(refusal(403, 'invalid_pin'))
  await expect.element(alert).toHaveTextContent('Wrong PIN.')
  expect(moves).toEqual([page.getByText('0 digits entered').element().parentElement])
})

test('too many tries lock the kind of proof that was sent, also when the other one is shown by then', async () => {
  // Only these two are faked, so the lock can be run down by hand while other clocks go on.
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] })
  onTestFinished(() => void vi.useRealTimers())
  const answer = deferred()
  await open(() => answer.promise)
  await userEvent.keyboard('1234{Enter}')
  // The PIN is still being checked when the password entry takes its place.
  await button('Use the account password instead').click()
  answer.reject(refusal(429, 'rate_limited', { retry_after_s: 75 }))
  const password = page.getByLabelText('Account password')
  await userEvent.keyboard('secret')
  // The refusal was for the PIN, so the password can be sent and shows no message.
  await expect.element(confirm).toBeEnabled()
  await expect.element(alert).toHaveTextContent('')
  await password.clear()
  await button('Use a PIN instead').click()
  // 75 seconds are rounded up to 2 minutes.
  await expect.element(alert).toHaveTextContent('Try again in 2 minutes.')
  // At 74 seconds the keypad is still locked; the 75th frees it.
  vi.advanceTimersByTime(74_000)
  await expect.element(button('5')).toBeDisabled()
  vi.advanceTimersByTime(1000)
  await expect.element(button('5')).toBeEnabled()
  await expect.element(alert).toHaveTextContent('')
})

test('an answer after the sheet was closed finishes nothing', async () => {
  const answer = deferred()
  await open(() => answer.promise)
  // Enter sends the PIN, and Escape closes the sheet before the answer.
  await userEvent.keyboard('1234{Enter}{Escape}')
  await expect.element(page.getByRole('dialog')).not.toBeInTheDocument()
  answer.resolve()
  // Gives the answer a turn to be handled before the check that nothing came of it.
  await answer.promise
  expect(ondone).not.toHaveBeenCalled()
})
