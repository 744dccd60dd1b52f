import { expect, test } from 'vitest'
import { catalogueCardStatus, libraryCardStatus } from './status.ts'

const in_library = { item_id: 'i' }

test('a running request is more news than being in the library', () => {
  const downloading = { status: 'downloading', progress: 0 } as const
  expect(catalogueCardStatus({ in_library, request: downloading })).toEqual({
    kind: 'requested',
    request: { state: 'downloading', progress: 0 },
  })
  for (const status of ['available', 'declined', 'failed'] as const) {
    expect(catalogueCardStatus({ in_library, request: { status } })).toEqual({ kind: 'available', label: true })
  }
  expect(catalogueCardStatus({ request: { status: 'failed' } }).kind).toBe('requested')
  expect(catalogueCardStatus({})).toEqual({ kind: 'none' })
})

test.each([
  [
    { position_s: 600, duration_s: 400 },
    { kind: 'progress', fraction: 1 },
  ],
  [
    { position_s: 100, duration_s: 400 },
    { kind: 'progress', fraction: 0.25 },
  ],
  [
    { position_s: 100, duration_s: 400, watched: true },
    { kind: 'watched', badge: { kind: 'check' }, episode: false },
  ],
  [{ position_s: 100, duration_s: 0 }, { kind: 'available' }],
  [undefined, { kind: 'available' }],
])('a film watched to %j shows %j', (watch, status) => {
  expect(libraryCardStatus({ id: 'f', kind: 'film', name: 'F', watch })).toEqual(status)
})
