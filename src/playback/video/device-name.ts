/**
 * Turns a user agent into a short name by the first mark found in each list, so order matters:
 * Edge also says `Chrome/` and `Safari/`, and Chrome says `Safari/`.
 */
const browsers = [
  ['Edg/', 'Edge'],
  ['Firefox/', 'Firefox'],
  ['SamsungBrowser/', 'Samsung Internet'],
  ['Chrome/', 'Chrome'],
  ['Safari/', 'Safari'],
] as const

/**
 * Android also says `Linux`, and iPhones say `Mac OS X`, so those marks come later.
 */
const systems = [
  ['Web0S', 'webOS'],
  ['webOS', 'webOS'],
  ['Tizen', 'Tizen'],
  ['Android', 'Android'],
  ['iPhone', 'iOS'],
  ['iPad', 'iOS'],
  ['iPod', 'iOS'],
  ['Mac OS X', 'macOS'],
  ['Windows', 'Windows'],
  ['CrOS', 'ChromeOS'],
  ['Linux', 'Linux'],
] as const

/** How the server names this device to its owner: "Chrome, Windows". */
export function deviceName(userAgent: string): string {
  const first = (marks: readonly (readonly [mark: string, name: string])[]) =>
    marks.find(([mark]) => userAgent.includes(mark))?.[1]
  // An unknown system is left out, while an unknown browser becomes `Browser`.
  return [first(browsers) ?? 'Browser', first(systems)].filter(Boolean).join(', ')
}
