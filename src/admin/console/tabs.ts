/** In the order of the strip. */
export const tabLabelKeys = {
  resources: 'admin.tab.resources',
  people: 'admin.tab.people',
  storage: 'admin.tab.storage',
  libraries: 'admin.tab.libraries',
  limits: 'admin.tab.limits',
  guest: 'admin.tab.guest',
  jobs: 'admin.tab.jobs',
  alerts: 'admin.tab.alerts',
  updates: 'admin.tab.updates',
  integrations: 'admin.tab.integrations',
  security: 'admin.tab.security',
  cleanup: 'admin.tab.cleanup',
  backups: 'admin.tab.backups',
  signin: 'admin.tab.signin',
}

export type AdminTab = keyof typeof tabLabelKeys

/**
 * String keys keep the order they are written in, so the table above also sets the order of this
 * list.
 */
export const adminTabs = Object.keys(tabLabelKeys) as AdminTab[]

/**
 * Tabs without an entry are reached through `?tab=` on `/admin`.
 */
const ownPaths: Partial<Record<AdminTab, string>> = {
  resources: '/admin',
  security: '/admin/security',
  updates: '/admin/updates',
  cleanup: '/admin/cleanup',
  integrations: '/admin/integrations',
}

export const tabPath = (tab: AdminTab): string => ownPaths[tab] ?? `/admin?tab=${tab}`

/** `?tab=` wins over the path. */
export function currentTab(path: string, query: URLSearchParams): AdminTab {
  const asked = query.get('tab')
  // Keeps the first two segments, so `/admin/integrations/mail/` becomes `/admin/integrations` and
  // still finds its tab.
  const section = path.split('/').slice(0, 3).join('/')
  // An unknown `tab` does not fall back to the path: `/admin/updates?tab=jobs` shows jobs, but a
  // name that is no tab shows resources.
  return adminTabs.find((tab) => (asked === null ? ownPaths[tab] === section : tab === asked)) ?? 'resources'
}

/**
 * Undefined on the list itself, with or without a closing slash; `/admin/integrations/mail/` gives
 * `mail`.
 */
export const integrationIdOf = (path: string): string | undefined => /^\/admin\/integrations\/([^/]+)/.exec(path)?.[1]
