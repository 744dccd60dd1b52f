/*
 * Checks the pure rules on what a profile may ask for, whether it needs approval and how much of
 * its quota is left. Most cases start from one shared access and change only the part in question.
 */
import { expect, test } from 'vitest'
import type { RequestAccess } from './records.ts'
import { approvalMode, canRequest, canRequestUhd, quotaLeft, requestableSeasons } from './request-rules.ts'

/**
 * The quotas cover the edges: films are used up (5 of 5) and series overdrawn (4 of 2). The string
 * for 4K series shows that only a real `true` counts as available.
 */
const access: RequestAccess = {
  films: { mode: 'approval', quota: { limit: 5, used: 5 } },
  series: { mode: 'auto', quota: { limit: 2, used: 4 } },
  music: { mode: 'none' },
  uhd: { mode: 'auto', quota: { limit: 3, used: 1 } },
  available: { film: true, series: true, album: true },
  uhd_available: { film: true, series: 'yes' as unknown as boolean },
  manage: false,
}

test('only what the profile may request and the server can fetch may be asked for, and albums never in 4K', () => {
  // Films pass with no quota left, since `canRequest` does not look at quotas.
  expect([canRequest(undefined, 'film'), canRequest(access, 'film'), canRequest(access, 'album')]).toEqual([
    false,
    true,
    false,
  ])
  const without = { ...access, available: { ...access.available, film: false } }
  expect([canRequest(without, 'film'), canRequestUhd(without, 'film')]).toEqual([false, false])
  // Everything is open to albums here, so only their kind can refuse them 4K.
  const free = { ...access, music: { mode: 'auto' }, uhd_available: { film: true, series: true, album: true } }
  expect([canRequestUhd(access, 'film'), canRequestUhd(access, 'series'), canRequestUhd(free, 'album')]).toEqual([
    true,
    false,
    false,
  ])
})

test('the stricter of two rules holds, and nobody has less than nothing left', () => {
  const strict = { ...access, films: { mode: 'auto' }, uhd: { mode: 'approval' } }
  expect([
    approvalMode(access, 'film', true),
    approvalMode(strict, 'film', false),
    approvalMode(strict, 'film', true),
  ]).toEqual(['approval', 'auto', 'approval'])
  // Film in 4K: the smaller of 5 - 5 and 3 - 1 is 0. Series: 2 - 4 is raised to 0. Without a quota
  // there is no number at all.
  expect([
    quotaLeft(access, 'film', true),
    quotaLeft(access, 'series', false),
    quotaLeft(strict, 'film', true),
  ]).toEqual([0, 0, undefined])
})

test('a season nobody waits for may be asked for', () => {
  const requests = { 2: { status: 'searching' }, 3: { status: 'failed' }, 4: { status: 'available' } } as const
  expect(requestableSeasons([1, 2, 3, 4], requests)).toEqual([1, 3])
})
