/*
 * Lists the administration screens, most of them a bare address or one with a single press. Three
 * entries use `at` to put the server into a state first: with warnings, with a failed update, and
 * with an update that waits. They do so through the house's controls and its API, before the page
 * loads.
 */
import type { Place } from './place.ts'

export const admin: Place[] = [
  { name: 'admin-resources', at: '/admin' },
  {
    name: 'admin-resources-warned',
    at({ house }) {
      house.control.setProxyWarning(true)
      house.control.setGpuStatus({ status: 'host_restriction' })
      return '/admin/resources'
    },
  },
  { name: 'admin-storage', at: '/admin?tab=storage' },
  { name: 'admin-jobs', at: '/admin?tab=jobs', open: (page) => page.locator('[data-job] button').first().click() },
  { name: 'admin-alerts', at: '/admin?tab=alerts' },
  { name: 'admin-alerts-rule', at: '/admin?tab=alerts', open: (page) => page.locator('[name=cpu_pct]').fill('120') },
  {
    name: 'admin-backups',
    at: '/admin?tab=backups',
    open: (page) => page.locator('[data-tone] button').first().click(),
  },
  { name: 'admin-limits', at: '/admin?tab=limits' },
  { name: 'admin-guest', at: '/admin?tab=guest' },
  { name: 'admin-signin', at: '/admin?tab=signin', open: (page) => page.locator('main li button').first().click() },
  {
    name: 'admin-signin-refused',
    at: '/admin?tab=signin',
    // The first press brings up the form, the second sends it with nothing filled in.
    async open(page) {
      await page.locator('main .primary').click()
      await page.locator('main form .primary').click()
    },
  },
  { name: 'admin-security', at: '/admin/security', open: (page) => page.getByRole('radio').last().check() },
  { name: 'admin-updates', at: '/admin/updates' },
  {
    name: 'admin-updates-confirm',
    at: '/admin/updates',
    open: (page) => page.getByRole('button', { name: '1.0.0' }).click(),
  },
  {
    name: 'admin-updates-failed',
    async at({ ask, house }) {
      // Has to be set before the update is applied; moving the clock by 60 then lets the run fail.
      // It is cleared afterwards so that later updates, such as the one in the next entry, are not
      // hit as well.
      house.control.failUpdates({ download: 'not_found' })
      await ask('/admin/updates/apply', 'POST', { service: 'sonarr', version: '4.0.16' })
      house.control.advance(60)
      house.control.failUpdates({})
      return '/admin/updates'
    },
    open: (page) => page.locator('main section').nth(2).scrollIntoViewIfNeeded(),
  },
  {
    name: 'admin-updates-waiting',
    // It waits for a film, by now for longer than the administrator wished.
    async at({ ask, house }) {
      const { settings, current_run } = await ask('/admin/updates')
      // From an earlier visit.
      if (current_run) return '/admin/updates'
      // Sends the settings back whole, with only the waiting time changed.
      await ask('/admin/updates/settings', 'PUT', { ...settings, drain_minutes: 5 })
      // The film must be playing before the update is applied, or there would be nothing to wait
      // for.
      await ask('/playback/metropolis/start', 'POST', {
        device: { video_codecs: ['h264'], audio_codecs: ['aac'], containers: ['mp4'] },
      })
      await ask('/admin/updates/apply', 'POST', { service: 'sonarr', version: '4.0.16' })
      // 400 seconds are 6 minutes 40, past the 5 minutes set above.
      house.control.advance(400)
      return '/admin/updates'
    },
  },
  { name: 'admin-forbidden', at: '/admin', as: 'daniel@orvan.test' },
]
