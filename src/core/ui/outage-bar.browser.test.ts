/*
 * Renders the outage bar and measures `--outage` through a probe whose height follows that
 * property, falling back to zero without it.
 */
import { expect, test } from 'vitest'
import { page } from 'vitest/browser'
import { render } from 'vitest-browser-svelte'
import OutageBar from './OutageBar.svelte'

test('the page knows where the bar ends, for as long as it shows', async () => {
  const probe = document.createElement('div')
  probe.style.height = 'var(--outage, 0px)'
  document.body.append(probe)
  const { unmount } = await render(OutageBar)
  const bar = page.getByRole('status').element()
  // A precision of -0.5 allows a difference of about 1.58 pixels, as `offsetHeight` is a whole
  // number.
  await expect.poll(() => probe.offsetHeight).toBeCloseTo(bar.getBoundingClientRect().bottom, -0.5)
  expect(probe.offsetHeight).toBeGreaterThan(0)
  await unmount()
  expect(probe.offsetHeight).toBe(0)
  probe.remove()
})
