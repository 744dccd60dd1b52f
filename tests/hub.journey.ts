/*
 * Watches the state of the live connection, which the page writes on its root element, through a
 * lost connection, the end of a session, and a second device that joins and leaves.
 */
import type { Page } from 'playwright-core'
import { expect } from 'vitest'
import { it } from './app.ts'

const as = 'olga@orvan.test'
const hubIs = (page: Page, status: string) => page.locator(`html[data-hub="${status}"]`).waitFor({ state: 'attached' })

it('keeps a live connection for as long as the sign-in lasts', async ({ house, visit }) => {
  const page = await visit({ as })
  await page.goto('settings')
  await hubIs(page, 'open')

  // The fault has to be in place before the connection is dropped; otherwise the page could
  // reconnect at once and "waiting" might pass unseen.
  house.control.addFault({ path: '/api/v1/ws', act: 'drop' })
  house.control.dropHub()
  await hubIs(page, 'waiting')
  house.control.clearFaults()
  await hubIs(page, 'open')

  await page.locator('main button').first().focus()
  house.control.endSessions(as)
  await page.getByRole('textbox').first().waitFor()
  // The sign-in page comes with a shell of its own, which takes the focus over.
  expect(await page.evaluate(() => document.activeElement?.id)).toBe('main')
  expect(new URL(page.url()).pathname).toBe('/media/signin')
  // With the session gone the page must give up for good, and not go on waiting for a new
  // connection.
  await hubIs(page, 'stopped')
})

it('shows an account’s devices come and go', async ({ visit }) => {
  const page = await visit({ as })
  await page.goto('settings/sessions')
  const online = page.getByText('Online', { exact: true })
  const count = (wanted: number) => expect.poll(() => online.count(), { timeout: 10_000 }).toBe(wanted)
  await count(1)
  const other = await visit({ as, device: 'phone' })
  await other.goto('settings')
  await count(2)
  await other.close()
  await count(1)
})
