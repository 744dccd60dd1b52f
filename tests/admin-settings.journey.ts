/*
 * Changes settings as an administrator and checks them where they take effect: on another
 * visitor's sign-in page, in a server update and its rollback, and in what the API returns after a
 * save. The tests share one house, so they put back what would disturb the next one. Faults and
 * the passing of time are steered through `house.control`, while reads through `page.request`
 * carry the cookies of the page and show what the server holds, whatever the page claims.
 */
import { expect } from 'vitest'
import { it } from './app.ts'
import { focusIsOn, press, pressOn, walkDownTo } from './remote.ts'

const as = 'anna@orvan.test'

it('shows a new provider and a worded limit to whoever signs in next', async ({ visit, house, onTestFinished }) => {
  // Registered before anything is changed, so the limit is put back even if the test fails
  // halfway. The later tests sign the same account in again.
  onTestFinished(() => house.control.setLimits({ devices_per_account: 0 }))
  const page = await visit({ as })
  const button = (name: string) => page.getByRole('button', { name, exact: true })
  await page.goto('admin?tab=signin')
  await button('Add a provider').click()
  const typed = { 'Short name': 'club', 'Button name': 'Film Club', 'Client ID': 'orvan', 'Client secret': 'hush' }
  for (const [label, text] of Object.entries(typed)) await page.getByLabel(label).fill(text)
  // The refused address must not cost the other fields: only this one is filled again before the
  // second save.
  await page.getByLabel('Issuer address').fill('http://club.test')
  await button('Save').click()
  await page.getByText('An https address is needed.').waitFor()
  await page.getByLabel('Issuer address').fill('https://club.test')
  await button('Save').click()
  await button('Edit Film Club').waitFor()

  await button('Limits').click()
  const devices = page.locator('[name="devices_per_account"]')
  // `{limit}` is filled in by the time the message is shown: with a limit of 1 it reads "Only 1 of
  // you, please."
  await page.locator('[name="message-devices_per_account-en"]').fill('Only {limit} of you, please.')
  // Not a number, so the save is refused and the focus goes to the field at fault.
  await devices.fill('one')
  await button('Save').click()
  await focusIsOn(devices)
  await devices.fill('1')
  await button('Save').click()
  await page.getByText('Saved.', { exact: true }).waitFor()

  // The administrator's page already counts as one device, so this second one goes over the limit
  // of 1.
  const other = await visit({ device: 'phone' })
  await other.goto('signin')
  await other.getByText('Film Club').waitFor()
  await other.getByLabel('E-mail').fill(as)
  await other.getByLabel('Password', { exact: true }).fill('harbour lights')
  await press(other, 'Enter')
  await other.getByText('Only 1 of you, please.').waitFor()
})

it('takes the server through an update and a rollback by remote control', async ({ visit, house }) => {
  const page = await visit({ as, device: 'tv' })
  const button = (name: string) => page.getByRole('button', { name, exact: true })
  const device = { video_codecs: ['h264'], audio_codecs: ['aac'], containers: ['mp4'] }
  // While something plays, a run waits for the administrator.
  await page.request.post('api/v1/playback/metropolis/start', { data: { device } })
  await page.goto('admin/updates')
  await button('Check now').focus()
  await walkDownTo(button('Update to 1.0.0'))

  // Runs one update or rollback from its opening button, which must have the focus already. The
  // dialog opens on `Cancel`, so a second press of Enter by mistake starts nothing; `go` names the
  // button to its right. As something is playing, the run stops until `Apply now` is pressed
  // twice, on the page and in the dialog that asks again.
  async function confirmAndFinish(go: string) {
    await press(page, 'Enter')
    await focusIsOn(button('Cancel'))
    await press(page, 'ArrowRight')
    await focusIsOn(button(go))
    await press(page, 'Enter')
    await focusIsOn(button('Cancel update'))
    house.control.advance(10)
    await pressOn(button('Apply now'))
    await pressOn(page.getByRole('dialog').getByRole('button', { name: 'Apply now' }))
    await page.getByText('Going on without waiting').waitFor()
    house.control.advance(60)
  }

  await confirmAndFinish('Update now')
  await page.getByText('Versions tested with Orvan 1.0.0.').waitFor()
  // The remote goes on from the outcome.
  await walkDownTo(button('Check now'))
  await button('Roll back').first().focus()
  await confirmAndFinish('Roll back now')
  await page.getByText('Rollback to 0.1.0, by an administrator').waitFor()
  // Back on 0.1.0, the same update has to be on offer again.
  expect(await button('Update to 1.0.0').isEnabled()).toBe(true)
})

it('stores what is put back after an answer was lost: a setting, an access and an age limit', async ({
  visit,
  house,
}) => {
  // Spoils the answer to one matching request; `times: 1` lets the next attempt through. A `*`
  // stands for the id in the path.
  const lose = (method: string, path: string) =>
    house.control.addFault({ method, path: `/api/v1/${path}`, act: 'lose', times: 1 })
  const page = await visit({ as })
  // Clicks a button by its name, and hides the imported `press`, which sends keys.
  const press = (name: string) => page.getByRole('button', { name, exact: true }).click()
  const read = async (path: string) => (await page.request.get(`api/v1/${path}`)).json()

  const guests = async () => (await read('admin/guest/settings')).enabled
  const before = await guests()
  await page.goto('admin?tab=guest')
  // The first round changes the value undisturbed, the second puts it back with the answer lost.
  // If guests were allowed, the rounds expect false, then true.
  for (const expected of [!before, before]) {
    if (expected !== before) lose('PUT', 'admin/guest/settings')
    await page.getByRole('checkbox').first().click()
    await press('Save settings')
    await expect.poll(guests).toBe(expected)
    await page.getByText('Settings saved.').waitFor()
  }

  const marta = async () =>
    (await read('admin/users?limit=100')).items.find(({ email }: { email: string }) => email === 'marta@orvan.test')
  const libraries = async () => (await marta()).share.libraries
  const opened: string[] = await libraries()
  await page.goto('sharing')
  await press('Manage Marta Kowalska')
  for (const expected of [[...opened, 'classics'], opened]) {
    // Compares the arrays by identity: the spread makes a new one, while the last is `opened`
    // itself. The same button adds the library in one round and takes it away in the other, so
    // `opened` must not hold it at the start.
    if (expected !== opened) lose('PUT', 'admin/users/*/share')
    await page.getByRole('dialog').getByRole('button', { name: 'Classics', exact: true }).click()
    await press('Save access')
    await expect.poll(libraries).toEqual(expected)
    await page.getByText('Saved', { exact: true }).waitFor()
  }

  const family = await visit({ as: 'daniel@orvan.test' })
  const limit = async () => {
    const { items } = await (await family.request.get('api/v1/profiles')).json()
    return items.find(({ name }: { name: string }) => name === 'Mia').rating_cap
  }
  // Has to differ from 18+, or neither round would lose an answer. It also serves as the name of
  // the radio button to go back to.
  const right = await limit()
  await family.goto('settings')
  for (const expected of ['18+', right]) {
    if (expected !== right) lose('PATCH', 'profiles/*')
    await family.getByRole('button', { name: /^Edit .?Mia/ }).click()
    await family.getByRole('radio', { name: expected, exact: true }).click()
    await family.getByRole('button', { name: 'Save', exact: true }).click()
    await expect.poll(limit).toBe(expected)
    // The next round opens the same dialog, so this one has to be gone first.
    await family.getByRole('dialog').waitFor({ state: 'detached' })
  }
})
