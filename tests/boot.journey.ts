/*
 * Loads the built page under good and bad conditions and watches what it asks for. Request
 * listeners and routes are set before the navigation they concern, because what is asked earlier
 * would go unseen. Failures are made by aborting, refusing or never answering a file; lifting the
 * route then shows whether the page recovers without being opened anew.
 */
import { describe, expect } from 'vitest'
import { it } from './app.ts'

describe('the start of the built page', () => {
  it('asks the server once for what it needs and tells it which build fits', async ({ house, visit }) => {
    const page = await visit()
    const asked: string[] = []
    // Cuts off the server's address, so a request for `/media/api/v1/me` is noted as `api/v1/me`.
    page.on('request', (request) => asked.push(request.url().replace(house.url, '')))
    await page.goto('')
    await page.getByRole('textbox').first().waitFor()

    for (const path of ['setup', 'me', 'profiles']) {
      expect(asked.filter((address) => address === `api/v1/${path}`)).toHaveLength(1)
    }
    // The account has to be asked for before the first script. A missing entry would give -1, but
    // the loop above has shown that there is exactly one.
    expect(asked.indexOf('api/v1/me')).toBeLessThan(asked.findIndex((address) => /^assets\/.*\.js$/.test(address)))
    const cookies = await page.context().cookies(house.url)
    expect(cookies).toContainEqual(expect.objectContaining({ name: 'orvan_build', value: 'modern', path: '/media/' }))
  })

  it('brings a phone with an empty cache to its rows with few files', async ({ house, visit }) => {
    const page = await visit({ device: 'phone', as: 'olga@orvan.test' })
    const asked: string[] = []
    page.on('request', (request) => asked.push(request.url().replace(house.url, '')))
    // The wait is set up together with the navigation, as the request may go out before `goto` has
    // finished.
    await Promise.all([page.waitForRequest(/me\/home/), page.goto('home')])

    const rows = asked.findIndex((address) => address.startsWith('api/v1/me/home'))
    // Counts what was fetched before the rows were first asked for, the page itself included, and
    // leaves out the API. If the limit is passed, the message lists the files.
    const files = asked.slice(0, rows).filter((address) => !address.startsWith('api/'))
    expect(files.length, files.join('\n')).toBeLessThanOrEqual(20)
  })

  it('links a manifest and icons that exist', async ({ visit }) => {
    const page = await visit()
    await page.goto('signin')
    const links = await page.$$eval('link[rel="manifest"], link[rel*="icon"]', (all) =>
      all.map((link) => (link as HTMLLinkElement).href),
    )
    const manifest = links.find((address) => address.endsWith('.webmanifest')) ?? ''
    const { icons } = await (await page.request.get(manifest)).json()
    // Keeps the part before the slash: `image/png` becomes `image`, while a page served in place
    // of a missing icon would become `text`.
    const types = await Promise.all(
      [...links, ...icons.map((icon: { src: string }) => new URL(icon.src, manifest).href)].map(async (address) =>
        (await page.request.get(address)).headers()['content-type']?.replace(/[/;].*/, ''),
      ),
    )
    // The icons of the manifest plus two linked from the page; the manifest itself is not an
    // image.
    expect(types.filter((type) => type === 'image')).toHaveLength(icons.length + 2)
  })

  it('does not wait for a style sheet that never comes', async ({ visit }) => {
    const page = await visit()
    const sheet = /rel="orvan-style" href="([^"]+)"/.exec(await (await page.request.get('')).text())?.[1]
    // Neither answers nor aborts, so the request stays open. That is also why the next line waits
    // for `commit`: the load event might never come.
    await page.route(`**/${sheet}`, () => {})
    await page.goto('', { waitUntil: 'commit' })
    await page.getByRole('textbox').first().waitFor()
    // Null proves that the style sheet was still missing when the text box appeared.
    expect(await page.$eval(`link[href="${sheet}"]`, (link) => (link as HTMLLinkElement).sheet)).toBeNull()
  })

  it.for([
    { what: 'the texts', device: 'desktop', file: /core\.en-[^/]*\.js/ },
    { what: 'the focus engine of a TV', device: 'tv', file: /engine-[^/]*\.js/ },
  ] as const)(
    'says in the language of the user that $what could not be loaded',
    async ({ device, file }, { visit }) => {
      const page = await visit({ device })
      await page.route(file, (route) => route.abort())
      await page.goto('')
      await page.getByRole('heading', { name: 'Orvan could not start' }).waitFor()
      // The route is lifted before Enter, so the new attempt can succeed. The test focuses
      // nothing, so the key has to work as the page stands.
      await page.unroute(file)
      await page.keyboard.press('Enter')
      await page.getByRole('heading', { name: /Welcome|Sign in with your phone/ }).waitFor()
      expect(await page.getByText('could not start').count()).toBe(0)
    },
  )

  it('loads a broken piece of the frame again from a fresh address', async ({ visit }) => {
    const page = await visit({ as: 'olga@orvan.test' })
    // Matches addresses without a query only. `SideRail-a.js` gets a 502, and `SideRail-a.js?1`
    // goes through, which is how a fresh address gets past a failure.
    await page.route(/SideRail-[^?]*$/, (route) => route.fulfill({ status: 502 }))
    await page.goto('home')
    await page.getByRole('navigation').first().waitFor()
    const styles = await page.$$eval('link[data-retry-for]', (links) => links.map((link) => link.getAttribute('href')))
    expect(styles.some((address) => address?.includes('SideRail'))).toBe(true)
  })

  it('learns who watches, also when the file for that comes late', async ({ visit }) => {
    const page = await visit({ as: 'olga@orvan.test' })
    await page.route(/profile-gate/, (route) => route.abort())
    await page.goto('home')
    // Without its file the page cannot name the profile yet, but the menu has to be there; the
    // name must follow once the route is lifted.
    await page.getByRole('button', { name: 'Profile menu', exact: true }).waitFor()
    await page.unroute(/profile-gate/)
    await page.getByRole('button', { name: 'Profile menu: Ольга' }).waitFor()
    expect(await page.getByText('Choose a profile first').count()).toBe(0)
  })

  it('gives the light version when asked, and the full one back', async ({ visit }) => {
    const page = await visit({ locale: 'ru', as: 'olga@orvan.test' })
    await page.goto('settings?lite=on')
    await page.getByRole('button', { name: 'Перейти на полную версию' }).click()
    await page.locator('html[data-hub]').waitFor({ state: 'attached' })
    // The choice is stored as `off`, not removed.
    expect(await page.evaluate(() => localStorage.getItem('orvan.lite'))).toBe('off')
  })
})
