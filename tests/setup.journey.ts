/*
 * Drives the setup of an unconfigured server through the browser, once by clicking and typing and
 * once with the keys of a remote. Both tests start from `house.control.unconfigure()`, whose
 * result is the token that the first screen asks for. After that the steps build on each other in
 * a fixed order. The heading or the focus awaited after a step shows that the wizard really went
 * on, so a refused step fails right there.
 */
import type { Page } from 'playwright-core'
import { expect } from 'vitest'
import { it } from './app.ts'
import { focusIsOn, press, walkDownTo } from './remote.ts'

const button = (page: Page, name: string) => page.getByRole('button', { name, exact: true })
/**
 * Without `exact` a part of the title is enough, so "Where your films" finds a longer heading that
 * contains it.
 */
const heading = (page: Page, name: string) => page.getByRole('heading', { level: 1, name }).waitFor()

async function onward(page: Page, label: string, title: string) {
  await button(page, label).click()
  await heading(page, title)
}

it('sets a new server up, through mistakes and a reload, and arrives signed in', async ({ house, visit }) => {
  const token = house.control.unconfigure()
  const page = await visit()
  const field = (name: string) => page.locator(`[name="${name}"]`)
  // The address names a late step, yet the token is still the first thing to be filled in.
  await page.goto('setup/summary')

  await field('setup-token').fill('a guess')
  await press(page, 'Enter')
  await page.getByText('The server did not accept the token.').waitFor()
  await field('setup-token').fill(token)
  await press(page, 'Enter')

  await field('display-name').fill('Maria')
  await field('email').fill('maria@orvan.test')
  for (const name of ['new-password', 'confirm-password']) await field(name).fill('a new house')
  await onward(page, 'Next', 'Where the services come from')

  const radarr = page.getByRole('region', { name: 'Radarr' })
  await radarr.getByRole('button', { name: 'I have my own' }).click()
  await button(page, 'Next').click()
  // Choosing an own Radarr without an address keeps Next on this step and puts the focus on the
  // empty field.
  await focusIsOn(field('radarr-url'))
  await field('radarr-url').fill('http://down.lan:7878')
  await field('radarr-key').fill('radarr secret')
  await button(page, 'Check').click()
  await radarr.getByText('The address does not answer').waitFor()
  // A failed check is only reported: Next still goes on, and the summary later counts this service
  // as the one that needs attention.
  await onward(page, 'Next', 'Where your films')

  // The token is not entered again after this, so the progress made so far has to survive the
  // reload.
  await page.reload()
  const folder = page.getByLabel('Folder on the server').last()
  await folder.fill('/media/missing')
  await button(page, 'Next').click()
  await page.getByText('This folder does not exist on the server.').waitFor()
  await folder.fill('/media/albums')
  await onward(page, 'Next', 'Where to keep')
  await onward(page, 'Next', 'Hardware acceleration')
  await onward(page, 'Skip', 'Email')

  await page.getByRole('radio', { name: /^Resend/ }).click()
  await field('resend-key').fill('mail secret')
  await field('mail-from').fill('home@orvan.test')
  await button(page, 'Send a test message').click()
  await page.getByText('Test message sent.').waitFor()
  // The message goes to the address of the account from the second step, not to the sender typed
  // just above.
  expect(house.control.mails('maria@orvan.test')).toHaveLength(1)
  await onward(page, 'Next', 'Sign in with Google')
  await onward(page, 'Skip', 'TMDB catalogue')
  await onward(page, 'Skip', 'Ready to start')
  await page.getByText('1 service needs attention').waitFor()

  await onward(page, 'Finish setup', 'Starting Orvan')
  house.control.advance(10)
  await page.getByText('Radarr does not answer yet.').waitFor()
  await button(page, 'Open Orvan').click()
  await page.waitForURL('**/home')
  await page.getByRole('link', { name: 'Administration' }).waitFor()
  // Serialising both storages covers their keys and values. The Radarr key and the mail key typed
  // above both contain "secret", so either of them left in the browser would match.
  expect(await page.evaluate(() => JSON.stringify([sessionStorage, localStorage]))).not.toMatch(/setup|secret/i)
})

it('is walked by remote', async ({ house, visit }) => {
  const token = house.control.unconfigure()
  const page = await visit({ device: 'tv' })
  await page.goto('setup')
  await focusIsOn(page.getByLabel('Setup token'))
  // Typing on the keyboard reaches only what has the focus, whereas `fill` would set it and hide a
  // focus that was lost.
  await page.keyboard.type(token)
  await press(page, 'Enter')

  await focusIsOn(page.getByLabel('Your name'))
  // The password stands twice because the form asks for it twice; the fourth Down then has to land
  // on Next.
  for (const text of ['Maria', 'maria@orvan.test', 'a new house', 'a new house']) {
    await page.keyboard.type(text)
    await press(page, 'ArrowDown')
  }
  await focusIsOn(button(page, 'Next'))
  await press(page, 'Enter')

  await focusIsOn(button(page, 'Bundled').first())
  await walkDownTo(button(page, 'Next'))
  await press(page, 'Enter')
  await heading(page, 'Where your films')
  // Escape acts as Back and returns by one step.
  await press(page, 'Escape')
  await heading(page, 'Where the services come from')

  // The shortest form: the step list beside it must not catch the remote.
  await page.goto('setup/tmdb')
  await focusIsOn(page.getByLabel('TMDB API key'))
  await press(page, 'ArrowDown')
  await focusIsOn(button(page, 'Next'))
})
