/*
 * Checks the pure rules: which addresses a file may be fetched from, which message explains a
 * broken download, and which help suits a browser.
 */
import { expect, test } from 'vitest'
import type { FileDownload } from './records.ts'
import { breakdownOf, fileAddress, helpPlatform } from './rules.ts'

test('a file is fetched below the base of its server, and only over HTTP', () => {
  const base = 'https://home.test/media'
  // Paths with and without a leading slash end up in the same place; a full address keeps its own
  // host.
  expect(['/m/f', 'm/f', 'http://cdn.test/f'].map((url) => fileAddress(url, base))).toEqual([
    `${base}/m/f`,
    `${base}/m/f`,
    'http://cdn.test/f',
  ])
  // A leading slash or space must not hide another scheme.
  for (const url of ['javascript:alert(1)', '/javascript:alert(1)', ' data:text/html,x']) {
    expect(() => fileAddress(url, base)).toThrow()
  }
})

// The second row has a reason without a text of its own and gets the general message.
test.each([
  ['ready', 'preset', 'storage', 'failure.storage'],
  ['ready', 'preset', 'new_reason', 'failed'],
  ['failed', 'on_the_fly', 'storage', 'interrupted'],
  ['expired', 'preset', 'storage', 'ended'],
])('a %s download of kind %s that failed for %s', (state, kind, error, key) => {
  const download = { state, kind, entries: [{ state: 'ready' }, { state: 'failed', error }] } as FileDownload
  expect(breakdownOf(download)).toEqual({ key: `fileDownloads.${key}` })
})

// The first two rows differ only in touch points.
test.each([
  ['Macintosh; Intel Mac OS X Version/17 Safari/605', 5, 'ios'],
  ['Macintosh; Intel Mac OS X Version/17 Safari/605', 0, 'safari'],
  ['Macintosh; Intel Mac OS X Chrome/120 Safari/537', 0, 'computer'],
  ['Linux; Android 14 Chrome/120 Safari/537', 5, 'android'],
])('the help for %s with %i touch points', (agent, touchPoints, platform) => {
  expect(helpPlatform(agent, touchPoints)).toBe(platform)
})
