/*
 * Checks whether the card of a title speaks of the library or of a request when both could apply.
 */
import { expect, test } from 'vitest'
import { catalogueCardStatus } from './card-status.ts'

const in_library = { item_id: 'i' }

test('a running request is more news than being in the library', () => {
  const downloading = { status: 'downloading', progress: 0 } as const
  // Progress 0 is falsy, yet has to come out as `percent: 0`.
  expect(catalogueCardStatus({ in_library, request: downloading })).toEqual({
    kind: 'requested',
    state: 'downloading',
    text: { key: 'requests.state.downloadingPct', params: { percent: 0 } },
  })
  for (const status of ['available', 'declined', 'failed'] as const) {
    expect(catalogueCardStatus({ in_library, request: { status } })).toEqual({ kind: 'available', label: true })
  }
  // Outside the library even a failed request is still shown.
  expect(catalogueCardStatus({ request: { status: 'failed' } }).kind).toBe('requested')
  expect(catalogueCardStatus({})).toEqual({ kind: 'none' })
})
