import type { NativeAppBuild } from '../app/meta.svelte.ts'
import { local } from '../plain/storage.ts'

export type AppPlatform = 'macos' | 'android' | 'automotive'

/** The build ids for each platform, the best first. */
const BUILDS: Record<AppPlatform, string[]> = {
  macos: ['macos-arm64'],
  android: ['android-arm64-v8a', 'android-armeabi-v7a'],
  automotive: ['android-automotive'],
}

export const KNOWN_BUILDS: readonly string[] = Object.values(BUILDS).flat()

/** Which native app would suit this device. */
export function detectPlatform(userAgent: string, touchPoints = 0): AppPlatform | undefined {
  if (/android/i.test(userAgent)) return /\b(automotive|aaos)\b/i.test(userAgent) ? 'automotive' : 'android'
  // Tablets pass themselves off as a Mac.
  return userAgent.includes('Macintosh') && touchPoints < 2 ? 'macos' : undefined
}

/** TVs often run a 32-bit Android. */
export function buildsFor(platform: AppPlatform | undefined, first32Bit = false): string[] {
  const builds = platform ? BUILDS[platform] : []
  return first32Bit ? [...builds].reverse() : builds
}

/** The preferred builds first, the others in their usual order. */
export function sortBuilds(builds: NativeAppBuild[], preferred: readonly string[]): NativeAppBuild[] {
  const order = [...preferred, ...KNOWN_BUILDS]
  return [...builds].sort((a, b) => order.indexOf(a.platform) - order.indexOf(b.platform))
}

interface ArchitectureHints {
  getHighEntropyValues?(hints: string[]): Promise<{ architecture?: string }>
}

/** Whether an Apple processor is likely: only a browser that names the other kind rules it out. */
export async function isNotX86(browser: Partial<Navigator> & { userAgentData?: ArchitectureHints }): Promise<boolean> {
  try {
    return (await browser.userAgentData?.getHighEntropyValues?.(['architecture']))?.architecture !== 'x86'
  } catch {
    return true
  }
}

const DISMISSED_KEY = 'orvan.appsHintDismissed'
let dismissed = false

/** Whether to point out that there is an app for this device. */
export function shouldOfferApps(
  builds: NativeAppBuild[],
  platform: AppPlatform | undefined,
  page: { signedIn: boolean; shell: boolean; tv: boolean; lite: boolean },
): boolean {
  if (!page.signedIn || page.shell || page.tv || page.lite || dismissed) return false
  const suitable = buildsFor(platform)
  return builds.some((build) => suitable.includes(build.platform)) && local.get(DISMISSED_KEY) !== '1'
}

export function dismissAppsHint(): void {
  dismissed = true
  local.set(DISMISSED_KEY, '1')
}
