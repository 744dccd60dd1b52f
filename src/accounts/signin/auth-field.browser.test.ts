/*
 * Renders the field component in a browser and finds its parts by label, role and text, as a user
 * would. The `auth` texts are loaded before each test, because labels and errors come from that
 * catalogue.
 */
import { beforeEach, expect, test } from 'vitest'
import { page } from 'vitest/browser'
import { render } from 'vitest-browser-svelte'
import { i18n } from '#core/i18n/i18n.svelte.ts'
import AuthField from './AuthField.svelte'

beforeEach(() => i18n.ensure('auth'))

test('a password can be read and hidden again, and what was typed stays', async () => {
  await render(AuthField, { label: 'Password', name: 'password', type: 'password', focusId: 'p', value: '' })
  const input = page.getByLabelText('Password', { exact: true })
  await input.fill('Пароль 1')
  await page.getByRole('button', { name: 'Show password' }).click()
  await expect.element(input).toHaveAttribute('type', 'text')
  // Found by its new name and as pressed, so both the label and the state have to follow the first
  // click.
  await page.getByRole('button', { name: 'Hide password', pressed: true }).click()
  await expect.element(input).toHaveAttribute('type', 'password')
  await expect.element(input).toHaveValue('Пароль 1')
})

test('any other field has no toggle and shows its error as text of the catalogue', async () => {
  const error = { key: 'auth.error.emailRequired' }
  // Hint and error are given together, so the missing hint below shows that the error takes its
  // place.
  await render(AuthField, { label: 'E-mail', name: 'email', focusId: 'e', value: '', hint: 'Yours', error })
  await expect.element(page.getByRole('alert')).toHaveTextContent(i18n.t('auth.error.emailRequired'))
  expect(i18n.has('auth.error.emailRequired')).toBe(true)
  expect(page.getByRole('button').query()).toBeNull()
  expect(page.getByText('Yours').query()).toBeNull()
})
