import type { Page } from 'playwright-core'
import { inject, test } from 'vitest'
import { type House, openHouse, type Visitor } from '../scripts/visit.ts'

interface Fixtures {
  /** One server and browser per file, under a base path, as most households run it. */
  house: House
  /** Opens a fresh browser profile; it is closed, and looked at for errors, after the test. */
  visit: (visitor?: Visitor) => Promise<Page>
}

export const it = test.extend<Fixtures>({
  house: [
    // biome-ignore lint/correctness/noEmptyPattern: the runner reads from the pattern what a fixture needs.
    async ({}, use) => {
      const house = await openHouse({ base: '/media/', dist: inject('dist') })
      await use(house)
      await house.close()
    },
    { scope: 'file' },
  ],
  visit: async ({ house, task }, use) => {
    const pages: Page[] = []
    const errors: Error[] = []
    await use(async (visitor) => {
      const page = await house.visit({ ...visitor, unhurried: true })
      page.on('pageerror', (error) => errors.push(error))
      pages.push(page)
      return page
    })
    for (const [i, page] of pages.entries()) {
      if (task.result?.state === 'fail') {
        await page.screenshot({ path: `shots/failed/${task.name.replace(/\W+/g, '-')}-${i}.png` })
      }
      await page.context().close()
    }
    if (errors.length > 0) throw new AggregateError(errors, `errors in the page: ${errors.join('\n')}`)
  },
})
