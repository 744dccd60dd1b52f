/*
 * Follows invitations, lists, the way back and kids profiles through the browser. Where two people
 * are involved, each has a page of their own from `visit`, and what one changes is then looked for
 * on the other's side. Rights that no screen shows are checked with `page.request`, which sends
 * the cookies of that page and so asks as the same person. The steps within a test depend on each
 * other, since later ones use what earlier ones created.
 */
import { expect } from 'vitest'
import { it } from './app.ts'
import { focusIsOn, press } from './remote.ts'

it('an invited person sees only what was opened, and is signed out when access closes', async ({ visit }) => {
  const anna = await visit({ as: 'anna@orvan.test' })
  // The exact name matters: "Close access" would otherwise also match "Close access for Ivan".
  const click = (name: string) => anna.getByRole('button', { name, exact: true }).click()
  await anna.goto('sharing')
  for (const name of ['Invite', 'Choose what to open', 'Classics', 'Create invite']) await click(name)
  const link = await anna.getByLabel('Invite link').inputValue()

  const guest = await visit({ device: 'phone' })
  await guest.goto(link)
  await guest.getByLabel('E-mail').fill('ivan@orvan.test')
  await guest.getByLabel('What should we call you').fill('Ivan')
  await guest.getByLabel('Password', { exact: true }).fill('long enough')
  await guest.getByRole('button', { name: 'Accept the invitation' }).click()
  await guest.waitForURL(/\/home/)
  await guest.goto('film/metropolis')
  await guest.getByRole('heading', { name: 'Metropolis' }).first().waitFor()
  // Asks with the guest's own session: 404 while the film is not opened to him, 200 once Anna has
  // saved the access.
  const nightFerry = async () => (await guest.request.get('api/v1/items/night-ferry')).status()
  expect(await nightFerry()).toBe(404)

  // Anna's page was loaded before Ivan accepted, so it is loaded afresh before his entry is looked
  // for.
  await anna.reload()
  for (const name of ['Manage Ivan', 'Night Ferry', 'Save access']) await click(name)
  await anna.getByText('Saved', { exact: true }).waitFor()
  expect(await nightFerry()).toBe(200)

  // `:checked` also matches the selected option of a select, so this reads the name that the
  // filter shows.
  const downloadsOf = () => anna.getByRole('dialog').getByRole('combobox').first().locator(':checked').innerText()
  await anna.getByRole('dialog').getByRole('button', { name: 'File downloads' }).click()
  expect(await downloadsOf()).toBe('Ivan')
  await press(anna, 'Escape')
  // The same button outside Ivan's dialog opens the downloads without his name preselected.
  await click('File downloads')
  expect(await downloadsOf()).toBe('All members')
  await press(anna, 'Escape')
  for (const name of ['Close access for Ivan', 'Close access']) await click(name)
  // Nothing is done on the guest's page here: losing the access has to send it to the sign-in by
  // itself.
  await guest.waitForURL(/\/signin/)
})

it('a remote orders a list and takes titles off it and off the watchlist', async ({ visit }) => {
  const tv = await visit({ as: 'anna@orvan.test', device: 'tv' })
  async function open(path: string) {
    await tv.goto(path)
    // The page sets this focus itself when it opens. Moving the focus before that would let the
    // page take it away again.
    await focusIsOn(tv.getByRole('navigation', { name: 'Main navigation' }).getByRole('link', { name: 'Lists' }))
  }

  await open('lists/list-rainy-sunday')
  const rows = tv.locator('main ol > li')
  const second = await rows.nth(1).locator('strong').innerText()
  await rows.nth(1).getByRole('link').focus()
  await press(tv, 'ArrowRight', 'Enter')
  await expect.poll(() => rows.first().locator('strong').innerText()).toBe(second)
  // The moved title is now first and cannot go further up, so the focus passes to the button that
  // moves it down.
  await focusIsOn(tv.getByRole('button', { name: `Move ${second} down` }))
  await press(tv, 'ArrowRight', 'Enter')
  await expect.poll(() => rows.count()).toBe(6)
  // The pressed button went away with its row, so the focus needs a new place in the list.
  await focusIsOn(rows.first().getByRole('link'))

  await open('watchlist')
  await tv.locator('[data-grid] a').first().focus()
  await press(tv, 'ArrowDown', 'Enter')
  await tv.getByText('11 titles').waitFor()
  await focusIsOn(tv.locator('[data-grid] a').first())
})

it('the way back leads to where a list, or Sharing, was left', async ({ visit }) => {
  const page = await visit({ as: 'anna@orvan.test', device: 'phone' })
  const place = () => page.evaluate(() => scrollY)
  for (const path of ['lists/list-rainy-sunday', 'watchlist', 'recommendations', 'notifications', 'friends']) {
    await page.goto(path)
    // Covers both layouts, rows of a list and tiles of a grid, and skips links that are not
    // displayed.
    const links = page.locator('main :is(li, [data-grid]) a:visible')
    await links.last().scrollIntoViewIfNeeded()
    await links.last().focus()
    const before = await place()
    // At zero the comparison after going back would also pass on a page that restores nothing.
    expect(before).toBeGreaterThan(0)
    await page.keyboard.press('Enter')
    // Going back before the address has changed would leave the list itself instead of the page
    // opened from it.
    await expect.poll(() => page.url()).not.toContain(path)
    await page.goBack()
    await expect.poll(place).toBe(before)
  }

  await page.goto('sharing')
  // The scrolling is repeated with each poll, because a page that is still too short stops before
  // 600.
  await expect.poll(() => page.evaluate(() => scrollTo(0, 600)).then(place)).toBe(600)
  await page.getByRole('link', { name: 'Home', exact: true }).click()
  await page.getByRole('button', { name: 'Customize' }).waitFor()
  await page.goBack()
  await expect.poll(place).toBe(600)
})

it('a child on an administrator’s account manages nobody', async ({ visit }) => {
  const page = await visit({ as: 'anna@orvan.test' })
  const ask = async (method: 'get' | 'patch' | 'post', path: string, data?: object) => {
    const answer = await page.request[method](`api/v1/${path}`, { data })
    expect(answer.ok()).toBe(true)
    return answer
  }
  const { items } = await (await ask('get', 'profiles')).json()
  await ask('patch', `profiles/${items[0].id}`, { pin: '1234', current_password: 'harbour lights' })
  const kid = await (
    await ask('post', 'profiles', { name: 'Kid', color: '#ffe58f', kids: true, rating_cap: '6+' })
  ).json()
  // From here on the session belongs to the kids profile, so the pages below are opened as the
  // child.
  await ask('post', `profiles/${kid.id}/select`, {})

  for (const path of ['sharing', 'admin?tab=people']) {
    await page.goto(path)
    await page.getByText('A kids profile cannot manage the server').waitFor()
    expect(await page.locator('main').getByRole('button').count()).toBe(0)
  }
  const navigation = page.getByRole('navigation', { name: 'Main navigation' })
  // `count` does not wait, and a navigation that is not drawn yet would also have no such links.
  // The Lists link shows that it is there.
  await navigation.getByRole('link', { name: 'Lists' }).waitFor()
  expect(await navigation.getByRole('link', { name: /^(Sharing|Administration)$/ }).count()).toBe(0)
})
