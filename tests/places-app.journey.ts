/*
 * Walks the places of four features inside the macOS shell and gathers the errors of each page,
 * together with links to the server that answer 401. Visitors who are not signed in are left out.
 */
import { expect, inject, onTestFinished, test } from 'vitest'
import { places } from '../scripts/places/index.ts'
import { tour } from '../scripts/places/place.ts'
import { openHouse } from '../scripts/visit.ts'

const { library = [], discover = [], social = [], admin = [] } = places

test('inside an app no screen, picture or file is refused for want of a sign-in', { timeout: 600_000 }, async () => {
  const house = await openHouse({ base: '/media/', dist: inject('dist') })
  onTestFinished(house.close)
  const { goTo } = tour(house, { unhurried: true }, 'macos')
  const faults: string[] = []
  const seen = new Set<unknown>()
  for (const { open: _, ...place } of [...library, ...discover, ...social, ...admin]) {
    // Without what is pressed there, some are the same.
    if (place.as === null || seen.has(place.at)) continue
    seen.add(place.at)
    const { page, errors } = await goTo(place)
    // What a link leads to is fetched without the page's help.
    const links = page.locator(`a[href^="${house.url}"]`)
    for (const link of await links.evaluateAll((all) => all.map((each) => (each as HTMLAnchorElement).href))) {
      // Sent from the test and not from the page, so it carries no sign-in: the link itself has to
      // be enough. Other failures are not counted.
      const { status } = await fetch(link)
      if (status === 401) errors.push(`${status} ${link}`)
    }
    faults.push(...errors.map((error) => `${place.name}: ${error}`))
  }
  expect(faults).toEqual([])
})
