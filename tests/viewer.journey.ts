/*
 * Checks what a browser keeps, shows and sends when the person behind it changes: by another
 * sign-in, a switch of profile, an ended session or a sign-out. Preparation goes largely through
 * requests that share the cookies of the page, so a sign-in made there also changes who the page
 * acts for. Faults are planted shortly before the step they disturb, and the tests then wait for
 * something visible before they assert that something else is absent.
 */
import { expect } from 'vitest'
import { it } from './app.ts'
import { signIn } from './sign-in.ts'

const FILM = 'a-cure-for-echoes'
const ANNA = 'anna@orvan.test'

it('somebody else’s sign-in in this browser costs nobody their downloads, also when the server is busy', async ({
  house: { control, people },
  visit,
}) => {
  control.setOffline({ prepare_ms: 0 })
  const page = await visit({ as: ANNA })
  await page.request.put('api/v1/me/hints', { data: { enabled: false } })
  await page.request.post('api/v1/offline/downloads', { data: { item_id: FILM, preset: 'phone' } })
  await page.goto('trip')
  const film = page.locator('li[data-state=ready]')
  await film.waitFor({ timeout: 30_000 })
  // The page must have its live connection before the test cuts it below.
  await page.waitForFunction(() => document.documentElement.dataset.hub === 'open')
  // Kept as a number to compare with at the end: if Anna's film were fetched again, the log would
  // be longer than this.
  const fetched = control.downloadLog().length

  // Changes the session behind the page's back: the cookies are replaced while the page itself is
  // offline and notices nothing. A session needs a profile too, so the first one listed is
  // selected.
  const signIn = async (email: string) => {
    const password = people.find((person) => person.email === email)?.password
    await page.request.post('api/v1/auth/password/login', { data: { email, password } })
    const { items } = await (await page.request.get('api/v1/profiles')).json()
    await page.request.post(`api/v1/profiles/${items[0].id}/select`, { data: {} })
  }
  await page.context().setOffline(true)
  control.dropHub()
  await signIn('daniel@orvan.test')
  // The page learns of his profiles, but not at once whose they are.
  control.addFault({ path: '/api/v1/me', status: 503, times: 1 })
  // Listening starts before the network returns, or a quick answer could be missed. Only a
  // successful answer counts, so a failed attempt does not end the wait.
  const synced = page.waitForResponse((answer) => answer.url().endsWith('/offline/downloads') && answer.ok())
  await page.context().setOffline(false)
  await page.evaluate(() => document.dispatchEvent(new Event('visibilitychange')))
  await page.getByRole('button', { name: 'Profile menu: Daniel' }).waitFor()
  await synced

  await signIn(ANNA)
  await page.goto('trip')
  await film.waitFor()
  // Equal lengths mean that the film, ready again for Anna, was still there and not downloaded a
  // second time.
  expect(control.downloadLog()).toHaveLength(fetched)
})

it('a child gets nothing that is for grown-ups while the server cannot say who watches, and the page goes on asking', async ({
  house: { control },
  visit,
}) => {
  const page = await visit({ as: ANNA })
  const { items } = await (await page.request.get('api/v1/profiles')).json()
  await page.request.patch(`api/v1/profiles/${items[0].id}`, { data: { pin: '1357' } })
  const kid = { name: 'Mia', color: '#ffe58f', kids: true, rating_cap: '6+' }
  const { id } = await (await page.request.post('api/v1/profiles', { data: kid })).json()
  await page.request.post(`api/v1/profiles/${id}/select`, { data: {} })
  // Runs in the new document before the scripts of the page, so the observer sees the first
  // elements arrive. The mark on the root element stays once set, which also catches a control
  // that is shown briefly and then removed.
  await page.addInitScript(() => {
    const forAdults = 'nav a[href$="/admin"], nav a[href$="/sharing"], main [role=tablist], main input'
    new MutationObserver(() => {
      if (document.querySelector(forAdults)) document.documentElement.dataset.shown = 'yes'
    }).observe(document, { subtree: true, childList: true })
  })
  // The first five requests for the profiles fail. The menu with Mia's name can only be awaited
  // below if the page keeps asking after them.
  control.addFault({ path: '/api/v1/profiles', method: 'GET', status: 503, times: 5 })
  await page.goto('admin?tab=people')
  await page.getByRole('button', { name: 'Profile menu: Mia' }).waitFor()
  await page.getByText('A kids profile').waitFor()
  // Nothing sets the mark unless a forbidden element was seen, so undefined is the good result.
  expect(await page.evaluate(() => document.documentElement.dataset.shown)).toBeUndefined()
})

it('a film goes on for whoever was signed out of it, and does not begin in the name of somebody else', async ({
  house: { control, people },
  visit,
}) => {
  const passwordOf = (email: string) => people.find((person) => person.email === email)?.password ?? ''
  const page = await visit({ as: 'olga@orvan.test' })
  const film = page.locator('video')
  await page.goto(`play/${FILM}`)
  // The wait at the top of the second pass is the check for the first: Olga signs in again and her
  // film must be back. Marta then signs in at the same prompt, whose address still names the film,
  // and has to land on home instead.
  for (const email of ['olga@orvan.test', 'marta@orvan.test']) {
    await film.waitFor()
    control.endSessions('olga@orvan.test')
    await page.waitForURL(/signin\?next=%2Fplay/)
    await signIn(page, email, passwordOf(email))
  }
  await page.waitForURL(/home$/)
  await page.getByRole('button', { name: 'Profile menu: Marta' }).waitFor()
  // A count does not wait, so it is taken only after Marta's menu shows that the page has settled.
  expect(await film.count()).toBe(0)
})

it('a parent packs for a trip, hands the tablet over at once and finds everything afterwards', async ({
  house: { control },
  visit,
}) => {
  const page = await visit({ as: 'daniel@orvan.test' })
  await page.request.put('api/v1/me/hints', { data: { enabled: false } })
  await page.goto('trip')
  await page.getByRole('button', { name: 'Pack for a trip' }).click()
  const pack = page.getByRole('button', { name: 'Download all' })
  await pack.waitFor()
  // Few titles: nobody waits for them longer than five seconds, however busy this machine is.
  await page.getByRole('radio', { name: '2 h', exact: true }).click()
  const planned = await page.getByRole('dialog').getByRole('listitem').count()
  // With a single title there would be no remainder to lose when the profile changes.
  expect(planned).toBeGreaterThan(1)
  // Each download request is held for 300 ms, so that the switch of profile can overtake them.
  control.addFault({ path: '/api/v1/offline/downloads', method: 'POST', delay_ms: 300 })
  await pack.click()
  await page.keyboard.press('Escape')
  await page.getByRole('button', { name: 'Profile menu: Daniel' }).click()
  await page.getByRole('button', { name: 'Switch profile' }).click()
  await page.getByRole('button', { name: 'Mia' }).click()
  await page.getByRole('button', { name: 'Profile menu: Mia' }).waitFor()

  // Counts for whichever profile the session has at that moment, so the same call answers for Mia
  // first and for the parent later.
  const downloads = async () => (await (await page.request.get('api/v1/offline/downloads')).json()).items.length
  expect(await downloads()).toBe(0)
  const { items } = await (await page.request.get('api/v1/profiles')).json()
  const data = { profile_id: items[0].id, password: 'paper boats' }
  await page.request.post('api/v1/profiles/leave-kids', { data })
  // Asked once, without polling: by now every planned title must be registered with the parent.
  expect(await downloads()).toBe(planned)
})

it('somebody without a profile is led from home to one of their own', async ({ visit }) => {
  const page = await visit({ as: 'igor@orvan.test', device: 'phone' })
  await page.goto('home')
  await page.getByText('Choose a profile first.').waitFor()
  // Two controls share this name: the link leads to the profiles, the button there opens the
  // dialog.
  await page.getByRole('link', { name: 'Add profile' }).click()
  await page.getByRole('button', { name: 'Add profile' }).click()
  await page.getByRole('dialog').getByLabel('Name').fill('Igor')
  await page.getByRole('dialog').getByRole('button', { name: 'Save' }).click()
  await page.getByRole('button', { name: 'Igor' }).click()
  await page.waitForURL(/home$/)
  await page.getByRole('button', { name: 'Profile menu: Igor' }).waitFor()
  expect(await page.getByText('Choose a profile first.').count()).toBe(0)
})

it('whoever signs out and closes the window at once is signed out, whatever the server is still busy with', async ({
  house: { control },
  visit,
}) => {
  const page = await visit({ as: 'olga@orvan.test' })
  // Belongs to the context, not to the page, and so can still ask after the window is closed.
  const { request } = page.context()
  await request.put('api/v1/me/hints', { data: { enabled: false } })
  await page.goto(`film/${FILM}`)
  // Planted after the hints are saved, because that request is also a PUT under this path and
  // would hang as well.
  control.addFault({ path: '/api/v1/me/*', method: 'PUT', act: 'hang' })
  await page.locator('main').getByRole('button', { name: /^More/ }).first().click()
  const changing = page.waitForRequest((each) => each.method() === 'PUT')
  await page.getByRole('button', { name: 'Watch later' }).click()
  // Makes sure the unanswered request is under way before the sign-out begins.
  await changing
  await page.keyboard.press('Escape')
  await page.getByRole('button', { name: /^Profile menu/ }).click()
  await page.getByRole('button', { name: 'Sign out' }).click()
  await page.close()
  // Polled, since the sign-out may reach the server only after the window has gone.
  await expect.poll(async () => (await request.get('api/v1/me')).status()).toBe(401)
})
