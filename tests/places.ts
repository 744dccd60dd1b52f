import type { Browser } from 'playwright-core'
import { afterAll, beforeAll, expect, inject, onTestFinished, test } from 'vitest'
import { launchChromium } from '../scripts/chromium.ts'
import { places } from '../scripts/places/index.ts'
import { faultsOf } from '../scripts/places/inspect.ts'
import { tour } from '../scripts/places/place.ts'
import { openHouse, type Visitor } from '../scripts/visit.ts'

/** One test per feature. Each device has a file of its own, so that they run side by side. */
export function walkPlaces(visitor: Visitor): void {
  let browser: Browser
  beforeAll(async () => {
    browser = await launchChromium()
  })
  afterAll(() => browser.close())

  test.for(Object.keys(places))('every place of %s is in order', { timeout: 600_000 }, async (feature) => {
    const house = await openHouse({ base: '/media/', dist: inject('dist') }, browser)
    onTestFinished(house.close)
    const { goTo } = tour(house, { ...visitor, unhurried: true })
    const faults: string[] = []
    // Answers that come at once leave nothing the time to move.
    house.control.addFault({ path: '/api/v1/*', method: 'GET', delay_ms: 100 })
    for (const place of places[feature] ?? []) {
      const { page, errors, moves } = await goTo(place)
      const found = [...errors, ...moves, ...(await faultsOf(page))]
      faults.push(...found.map((fault) => `${place.name}: ${fault}`))
    }
    expect(faults).toEqual([])
  })
}
