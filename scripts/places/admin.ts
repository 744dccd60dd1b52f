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
  {
    name: 'admin-backups',
    at: '/admin?tab=backups',
    open: (page) => page.locator('[data-tone] button').first().click(),
  },
  { name: 'admin-limits', at: '/admin?tab=limits' },
  { name: 'admin-guest', at: '/admin?tab=guest' },
  { name: 'admin-signin', at: '/admin?tab=signin', open: (page) => page.locator('main li button').first().click() },
  { name: 'admin-security', at: '/admin/security', open: (page) => page.getByRole('radio').last().check() },
  { name: 'admin-updates', at: '/admin/updates' },
  {
    name: 'admin-updates-confirm',
    at: '/admin/updates',
    open: (page) => page.getByRole('button', { name: '1.0.0' }).click(),
  },
  { name: 'admin-forbidden', at: '/admin', as: 'daniel@orvan.test' },
]
