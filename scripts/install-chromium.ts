import { execSync } from 'node:child_process'
import { findChromium, NO_CHROMIUM } from './chromium.ts'

/** The browser tests need Chromium; where the system can install it without asking anybody, it does. */
if (!findChromium()) {
  if (process.platform === 'linux' && process.getuid?.() === 0) {
    try {
      execSync('apt-get update && apt-get install --yes --no-install-recommends chromium', { stdio: 'inherit' })
    } catch {
      // Said below.
    }
  }
  if (!findChromium()) {
    console.error(NO_CHROMIUM)
    process.exit(1)
  }
}
