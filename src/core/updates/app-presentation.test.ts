/*
 * Checks what is said about a list of builds: the note on what each runs on, one checksum per file
 * address, and which first steps apply.
 */
import { expect, test } from 'vitest'
import type { NativeAppBuild } from '../app/meta.svelte.ts'
import { buildNote, checksums, firstLaunch } from './app-presentation.ts'

/**
 * The address falls back to the platform, so two builds count as different files unless a test
 * gives them the same one.
 */
const build = (platform: string, url = platform, min_os?: string) =>
  ({ platform, url, ...(min_os && { min_os }) }) as NativeAppBuild

test('says what a build runs on', () => {
  expect(buildNote(build('macos-arm64', '', '14.0'))).toEqual({ key: 'account.apps.macosHint', params: { os: '14.0' } })
  expect(buildNote(build('macos-arm64')).key).toBe('account.apps.appleSilicon')
  expect(buildNote(build('android-automotive')).key).toBe('account.apps.automotiveHint')
  expect(buildNote(build('android-armeabi-v7a')).key).toBe('account.apps.androidHint')
})

test('a file that serves two platforms has one checksum, and each platform its first steps', () => {
  const builds = [build('android-arm64-v8a', 'one'), build('android-armeabi-v7a', 'one'), build('macos-arm64')]
  expect(checksums(builds).map(({ platform }) => platform)).toEqual(['android-arm64-v8a', 'macos-arm64'])
  // The 32-bit Android build brings in both 'android' and 'tv'; the order comes from the table of
  // steps, not from the builds.
  expect(firstLaunch(builds)).toEqual(['mac', 'android', 'tv'])
  expect(firstLaunch([build('android-arm64-v8a')])).toEqual(['android'])
})
