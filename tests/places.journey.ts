/*
 * Walks the places of each feature for three visitors, with a house of its own for each test. Page
 * errors and the findings of `faultsOf` are gathered under the name of their place and compared at
 * the end, so one failure lists them all.
 */
import { describe, expect, inject, onTestFinished, test } from 'vitest'
import { places } from '../scripts/places/index.ts'
import { faultsOf } from '../scripts/places/inspect.ts'
import { tour } from '../scripts/places/place.ts'
import { openHouse } from '../scripts/visit.ts'

describe.for([
  { device: 'phone', locale: 'ru' },
  { device: 'desktop', locale: 'en' },
  { device: 'tv', locale: 'en' },
] as const)('on a $device', (visitor) => {
  test.for(Object.keys(places))('every place of %s is in order', { timeout: 600_000 }, async (feature) => {
    const house = await openHouse({ base: '/media/', dist: inject('dist') })
    onTestFinished(house.close)
    const { goTo } = tour(house, visitor)
    const faults: string[] = []
    for (const place of places[feature] ?? []) {
      const { page, errors } = await goTo(place)
      faults.push(...[...errors, ...(await faultsOf(page))].map((fault) => `${place.name}: ${fault}`))
    }
    expect(faults).toEqual([])
  })
})
