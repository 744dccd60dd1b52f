import { titlesOf } from './library.ts'
import type { Place } from './place.ts'

export const discover: Place[] = [
  {
    name: 'catalogue-title',
    at: async ({ ask }) =>
      `/discover/title/${(await titlesOf(ask, 'series')).find((each) => each.catalog_ref)?.catalog_ref}`,
  },
]
