/*
 * Fills in and submits a sign-in form that is already on the page, without awaiting the outcome.
 */
import type { Page } from 'playwright-core'

export async function signIn(page: Page, email: string, password: string): Promise<void> {
  await page.getByLabel('E-mail').fill(email)
  await page.getByLabel('Password', { exact: true }).fill(password)
  await page.getByRole('button', { name: 'Sign in', exact: true }).click()
}
