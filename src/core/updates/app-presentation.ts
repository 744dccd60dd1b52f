import { mdiCarOutline, mdiCellphone, mdiLaptop, mdiTelevision } from '@mdi/js'
import type { Message } from '../api/errors.ts'
import type { NativeAppBuild } from '../app/meta.svelte.ts'

export interface AppPresentation {
  icon: string
  /** Key of the download button's text. */
  download: string
  /** Keys for advertising the build; absent for those that are not. */
  name?: string
  benefit?: string
}

/** How the native builds are shown, by platform; others are not known to the client. */
export const appPresentation: Record<string, AppPresentation> = {
  'macos-arm64': {
    icon: mdiLaptop,
    name: 'account.apps.macos',
    download: 'account.apps.downloadMac',
    benefit: 'account.apps.macBenefit',
  },
  'android-arm64-v8a': {
    icon: mdiCellphone,
    name: 'account.apps.phone',
    download: 'account.apps.downloadPhone',
    benefit: 'account.apps.phoneBenefit',
  },
  'android-armeabi-v7a': { icon: mdiTelevision, download: 'account.apps.downloadTv' },
  'android-automotive': {
    icon: mdiCarOutline,
    name: 'account.apps.automotive',
    download: 'account.apps.downloadAutomotive',
    benefit: 'account.apps.carBenefit',
  },
}

/** What the build runs on. */
export function buildNote({ platform, min_os: os }: NativeAppBuild): Message {
  if (platform === 'macos-arm64') {
    return os ? { key: 'account.apps.macosHint', params: { os } } : { key: 'account.apps.appleSilicon' }
  }
  return { key: platform === 'android-automotive' ? 'account.apps.automotiveHint' : 'account.apps.androidHint' }
}

/** One checksum per file: several builds may share one. */
export const checksums = (builds: readonly NativeAppBuild[]): NativeAppBuild[] =>
  builds.filter(({ url }, n) => builds.findIndex((other) => other.url === url) === n)

const steps: [string, string[]][] = [
  ['mac', ['macos-arm64']],
  ['android', ['android-arm64-v8a', 'android-armeabi-v7a']],
  ['tv', ['android-armeabi-v7a']],
  ['car', ['android-automotive']],
]

/** Which first steps to explain; their keys are `account.apps.<name>Short` and `Steps`. */
export const firstLaunch = (builds: readonly NativeAppBuild[]): string[] =>
  steps.filter(([, platforms]) => builds.some(({ platform }) => platforms.includes(platform))).map(([name]) => name)
