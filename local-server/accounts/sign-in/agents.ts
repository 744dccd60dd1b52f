/*
 * Turns a user agent into a readable name such as "Edge on Windows" and a device kind, by taking
 * the first match in ordered tables.
 */
import type { DeviceKind } from '#accounts/records.ts'

/**
 * Order matters: an Android TV has to match before the third row, which takes Android without
 * "mobile" for a tablet.
 */
const kinds: [RegExp, DeviceKind][] = [
  [/smart-?tv|web0s|tizen|bravia|aft[a-z]|android tv|googletv|hbbtv/i, 'tv'],
  [/ipad|tablet/i, 'tablet'],
  [/android(?!.*mobile)/i, 'tablet'],
  [/mobile|iphone/i, 'phone'],
]
/**
 * Edge and Opera agents also contain "Chrome/", and Chrome's contain "Safari/", so the more
 * specific names come first.
 */
const browsers = ['Firefox', 'Edg', 'OPR', 'Chrome', 'Safari']
const systems: [RegExp, string][] = [
  [/windows/i, 'Windows'],
  [/iphone|ipad/i, 'iOS'],
  [/mac os/i, 'macOS'],
  [/android/i, 'Android'],
  [/linux|x11/i, 'Linux'],
]

/** What a user agent says about its device. */
export function describeAgent(agent: string): { name: string; kind: DeviceKind } {
  const browser = browsers.find((name) => agent.includes(`${name}/`)) ?? 'Browser'
  const system = systems.find(([test]) => test.test(agent))?.[1]
  const names: Record<string, string> = { Edg: 'Edge', OPR: 'Opera' }
  return {
    name: [names[browser] ?? browser, system].filter(Boolean).join(' on '),
    kind: kinds.find(([test]) => test.test(agent))?.[1] ?? 'browser',
  }
}
