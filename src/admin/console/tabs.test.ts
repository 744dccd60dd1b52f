/*
 * Checks that addresses lead to the right tab and integration id, and that each tab's own path
 * leads back to it.
 */
import { expect, test } from 'vitest'
import { adminTabs, currentTab, integrationIdOf, tabPath } from './tabs.ts'

/**
 * The base only makes a relative address parseable; path and query are all that is used.
 */
function at(address: string) {
  const { pathname, searchParams } = new URL(address, 'http://localhost')
  return [currentTab(pathname, searchParams), integrationIdOf(pathname)]
}

// The `constructor` row makes sure that a name every object inherits is not taken for a tab.
test.each([
  ['/admin/resources', 'resources', undefined],
  ['/admin/updates?tab=jobs', 'jobs', undefined],
  ['/admin/updates?tab=constructor', 'resources', undefined],
  ['/admin/integrations/', 'integrations', undefined],
  ['/admin/integrations/mail/', 'integrations', 'mail'],
])('%s shows %s', (address, ...expected) => {
  expect(at(address)).toEqual(expected)
})

test('every chip leads to its own tab', () => {
  expect(adminTabs.map((tab) => at(tabPath(tab))[0])).toEqual(adminTabs)
})
