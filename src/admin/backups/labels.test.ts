/*
 * Pins which text `versionLine` picks for a release candidate, another prerelease and an empty
 * version.
 */
import { expect, test } from 'vitest'
import { versionLine } from './labels.ts'

test.each([
  ['3.0.0-rc.12', 'admin.backups.meta'],
  ['3.0.0-beta', 'admin.backups.meta_build'],
  ['', 'admin.backups.meta_unknown'],
])('a backup written by version "%s"', (orvan_version, key) => {
  expect(versionLine({ orvan_version, schema_version: 4 }).key).toBe(key)
})
